// What pages gain from a script. Every page works without it.
'use strict';
const all = (selector, root = document) => [...root.querySelectorAll(selector)];

// The menu on a narrow screen.
for (const button of all('.menu-button')) {
  button.addEventListener('click', () => {
    const open = document.getElementById('menu').classList.toggle('open');
    button.setAttribute('aria-expanded', open);
  });
}

// Lists: buttons follow what is ticked, and operations ask before they run.
for (const list of all('form.list')) {
  const ticks = all('tbody input[name=elid]', list);
  const update = () => {
    const picked = ticks.filter(tick => tick.checked);
    for (const tick of ticks) tick.closest('tr').classList.toggle('picked', tick.checked);
    for (const button of all('.toolbar button', list)) {
      if (button.dataset.always) continue;
      const hides = (button.dataset.hide || '').split(';').filter(Boolean);
      const fits = tick => !hides.some(rule => `;${tick.closest('tr').dataset.props}`.includes(`;${rule};`));
      const enough = button.dataset.type === 'group' ? picked.length > 0 : picked.length === 1;
      button.disabled = !enough || !picked.some(fits);
    }
  };
  for (const tick of ticks) tick.addEventListener('change', update);
  for (const box of all('.all', list)) {
    box.addEventListener('change', () => { for (const tick of ticks) tick.checked = box.checked; update(); });
  }
  for (const row of all('tbody tr', list)) {
    row.addEventListener('click', event => {
      if (event.target.closest('a, input, button')) return;
      const own = row.querySelector('input[name=elid]');
      const on = !own.checked || ticks.filter(tick => tick.checked).length > 1;
      if (!event.ctrlKey && !event.metaKey) for (const tick of ticks) tick.checked = false;
      own.checked = on;
      update();
    });
    row.addEventListener('dblclick', () => {
      const open = list.querySelector('[data-default]');
      if (open && !open.disabled) open.click();
    });
  }
  list.addEventListener('submit', event => {
    const button = event.submitter;
    if (!button) return;
    if (button.dataset.always) for (const tick of ticks) tick.checked = false;
    if (button.dataset.type !== 'group') return;
    if (button.dataset.confirm && !confirm(button.dataset.confirm)) event.preventDefault();
    list.method = 'post';
  });
  update();
}

// Forms: an unticked box says so, and a field hides others.
for (const form of all('form.sheet')) {
  const apply = () => {
    for (const field of all('.field, fieldset', form)) field.hidden = false;
    for (const input of all('[data-if]', form)) {
      const value = input.type === 'checkbox' ? (input.checked ? 'on' : 'off') : input.value;
      for (const rule of input.dataset.if.split(';').filter(Boolean)) {
        const [when, hide] = rule.split('=');
        if (value !== when) continue;
        for (const id of [`field-${hide}`, `page-${hide}`]) {
          const part = document.getElementById(id);
          if (part) part.hidden = true;
        }
      }
    }
  };
  form.addEventListener('change', apply);
  form.addEventListener('submit', () => {
    for (const off of all('.unticked', form)) off.disabled = off.nextElementSibling.checked;
  });
  apply();
}
