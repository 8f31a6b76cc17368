// What pages gain from a script. Every page works without it.
'use strict';
const all = (selector, root = document) => [...root.querySelectorAll(selector)];

// The answer to long work comes from an address of its own, "/long/...?manager=panvera", and that to an upload from
// "/mancgi/...". Links would lead nowhere there, and from a list the way back is known by its address.
if (/^\/(long|mancgi)\//.test(location.pathname)) {
  const manager = new URLSearchParams(location.search).get('manager') || 'panvera';
  history.replaceState(null, '', `/${encodeURIComponent(manager)}${document.querySelector('form.list')?.dataset.address || ''}`);
}

// On a slow connection, or while the panel works, people press again, and what they wanted must happen once.
let sent = 0;
addEventListener('submit', event => {
  if (event.defaultPrevented || event.target.method !== 'post' || event.submitter?.value === 'logout') return;
  if (Date.now() - sent < 5000) return event.preventDefault();
  sent = Date.now();
  if (document.querySelector('header .who')) watch(event.target, event.submitter);  // only a login has work to be asked about
});
addEventListener('pageshow', () => { sent = 0; });

// Another site's page can lead here between the two clicks of its visitor, or while he holds a key, which would press what
// is now below the pointer or has the focus. So nothing can be pressed until he has had this page before him for a second
// and left it alone: in a game over there he would click on for longer.
for (const main of all('main[inert]')) {
  let wait;
  const look = () => {
    clearTimeout(wait);
    wait = setTimeout(() => { main.inert &&= !document.hasFocus(); }, 1000);
  };
  look();
  for (const act of ['focus', 'pointerdown', 'keydown']) addEventListener(act, look);
}

// The menu on a narrow screen.
for (const button of all('.menu-button')) {
  button.addEventListener('click', () => {
    const open = document.getElementById('menu').classList.toggle('open');
    button.setAttribute('aria-expanded', open);
  });
  addEventListener('keydown', event => {
    if (event.key !== 'Escape' || button.getAttribute('aria-expanded') !== 'true') return;
    button.click();
    button.focus();
  });
}

// A long menu stays where it was, and shows where one is.
for (const menu of all('#menu')) {
  const here = menu.querySelector('[aria-current]');
  menu.scrollTop = sessionStorage.getItem('menu') || 0;
  if (here && (here.offsetTop < menu.scrollTop || here.offsetTop + here.offsetHeight > menu.scrollTop + menu.clientHeight)) menu.scrollTop = here.offsetTop - menu.clientHeight / 2;
  addEventListener('pagehide', () => sessionStorage.setItem('menu', menu.scrollTop));
}

// A notice that is closed goes, and the page stays.
for (const form of all('.dismiss')) {
  form.addEventListener('submit', event => {
    event.preventDefault();
    const data = new URLSearchParams(new FormData(form));
    data.set('func', 'dismiss');
    fetch('?', {method: 'POST', body: data}).then(() => form.closest('.notice').remove());
  });
}

// Parts of a page that take long to make come when it stands.
for (const place of all('[data-load]')) {
  fetch(place.dataset.load).then(answer => answer.text()).then(text => {
    const part = new DOMParser().parseFromString(text, 'text/html').querySelector('.insight');
    if (part) place.replaceChildren(part);
  });
}

// An operation waits for an answer, and says what it is about.
const question = (event, names) => {
  const button = event.submitter, dialog = document.querySelector('.ask'), yes = dialog.querySelector('.main');
  if (!button.dataset.confirm || button.dataset.sure) return void delete button.dataset.sure;
  event.preventDefault();
  const shown = names.length > 8 ? [...names.slice(0, 7), `… + ${names.length - 7}`] : names;
  dialog.querySelector('p').textContent = button.dataset.confirm;
  dialog.querySelector('ul').replaceChildren(...shown.map(name => Object.assign(document.createElement('li'), {textContent: name})));
  yes.textContent = button.textContent;
  yes.className = `main ${button.className}`;
  yes.onclick = () => { dialog.close(); button.dataset.sure = 'yes'; button.form.requestSubmit(button); };
  dialog.querySelector('.cancel').onclick = () => dialog.close();
  dialog.showModal();
  if (button.matches('.do-delete')) dialog.querySelector('.cancel').focus();
};

// The place of the content would stay in the next addresses, and keep the browser from a form's first field. Only a click
// of ours replaces the address: the browser takes it for the panel's own from then on, whoever has written it.
const clean = () => history.replaceState(null, '', location.pathname + location.search);
for (const skip of all('.skip')) skip.addEventListener('click', () => addEventListener('hashchange', clean, {once: true}));

// Who goes by keyboard finds himself where he was when a list has looked again.
const spot = stop => [stop.tagName, stop.href, stop.name, stop.value].join(' ');
const last = sessionStorage.getItem('stop');
sessionStorage.removeItem('stop');
if (last) all('a, button, input').find(stop => spot(stop) === last)?.focus({preventScroll: true});

// Lists: the buttons that fit what is ticked are there, and operations ask before they run.
for (const list of all('form.list')) {
  const ticks = all('tbody input[name=elid]', list), count = list.querySelector('.picked-count');
  const picked = () => ticks.filter(tick => tick.checked);
  const fits = (button, tick) => {
    const has = rule => `;${tick.closest('tr').dataset.props}`.includes(`;${rule};`);
    return !(button.dataset.hide || '').split(';').filter(Boolean).some(has) && (!button.dataset.show || has(button.dataset.show));
  };
  const update = () => {
    const chosen = picked();
    for (const tick of ticks) tick.closest('tr').classList.toggle('picked', tick.checked);
    for (const box of all('.all', list)) {
      box.checked = chosen.length === ticks.length;
      box.indeterminate = chosen.length > 0 && !box.checked;
    }
    for (const button of all('.toolbar button:not([data-always])', list)) {
      const enough = button.matches('[data-several], .group:not(.do-su, .do-happyfilter, .do-passredirect)') ? chosen.length > 0 : chosen.length === 1;
      button.hidden = !enough || !chosen.some(tick => fits(button, tick));
    }
    for (const link of all('.whole', list)) link.hidden = chosen.length !== ticks.length;
    for (const tools of all('.row-tools', list)) tools.classList.toggle('open', chosen.length > 0);
    if (count) count.textContent = chosen.length ? `${count.dataset.some}: ${chosen.length}` : count.dataset.none;
  };
  for (const tick of ticks) tick.addEventListener('change', update);
  // The rows of all pages were wanted, and have come on this one.
  if (location.hash === '#all') {
    for (const tick of ticks) tick.checked = true;
    history.replaceState(null, '', list.dataset.address);  // or the page after the next button had it too
  }
  for (const box of all('.all', list)) {
    box.addEventListener('change', () => { for (const tick of ticks) tick.checked = box.checked; update(); });
  }
  for (const row of all('tbody tr', list)) {
    const own = row.querySelector('input[name=elid]'), open = row.querySelector('td a');
    if (!own) continue;
    row.addEventListener('click', event => {
      if (event.target.closest('a, input, button') || String(getSelection())) return;
      own.checked = !own.checked;
      update();
    });
    // Enter would press the first button of the page.
    own.addEventListener('keydown', event => {
      if (event.key !== 'Enter') return;
      event.preventDefault();
      if (open) open.click();
    });
  }
  // What a question calls rows. Each domain can have a mailbox "info", and a rule has only a number: then the other columns
  // say which is meant.
  const called = chosen => {
    const name = tick => tick.closest('tr').querySelector('.tick + td').textContent.trim(), seen = new Set(), twice = new Set();
    for (const tick of ticks) (seen.has(name(tick)) ? twice : seen).add(name(tick));
    return chosen.map(tick => {
      if (isNaN(name(tick)) && !twice.has(name(tick))) return name(tick);
      const cells = all('.tick ~ td', tick.closest('tr')).map(cell => cell.textContent.trim());
      return cells.filter(Boolean).join(' · ').slice(0, 150) || tick.value;
    });
  };
  // Several elements travel as one text with ", " between them, which is doubled where it belongs to an element.
  // Those for which there is no such button are left out.
  let several = null;
  list.addEventListener('formdata', ({formData}) => {
    if (!several) return;
    formData.delete('elid');
    for (const tick of several) formData.append('elid', tick.value.replaceAll(', ', ', , '));
    if (list.method === 'post') formData.set('made_for', list.dataset.caller);
  });
  list.addEventListener('submit', event => {
    const button = event.submitter;
    if (!button) return;
    several = button.matches('.group, [data-several]') ? picked().filter(tick => fits(button, tick)) : null;
    if (button.dataset.always) for (const tick of ticks) tick.checked = false;
    // The browser lets no form lead to another host, so an address that does is opened as a link.
    if (button.dataset.type === 'filter' || button.dataset.blank) {
      event.preventDefault();
      const address = `?${new URLSearchParams(new FormData(list, button))}`;
      if (button.dataset.blank) return void window.open(address, '_blank', 'noreferrer');
      return void openFilter(address).catch(() => location.assign(address));
    }
    const group = button.dataset.type === 'group';
    list.method = group || several?.length > 99 ? 'post' : 'get';  // an address can't hold thousands
    if (group) question(event, called(several));
  });
  // While work goes on the list looks again by itself, but takes nobody's choice or question away.
  if (list.dataset.autoupdate) {
    const again = setInterval(() => {
      if (picked().length || document.querySelector('dialog[open], [type=search]:focus')) return;
      const stop = document.querySelector('a:focus-visible, button:focus-visible, input:focus-visible');
      if (stop) sessionStorage.setItem('stop', spot(stop));
      location.reload();
    }, list.dataset.autoupdate * 1000);
    addEventListener('beforeunload', () => clearInterval(again));  // or it would break off the page that is coming
  }
  // Buttons that come with a tick find their place free. If the table moved, the next click would meet another row.
  const toolbar = list.querySelector('.toolbar'), kinds = new Map(ticks.map(tick => [tick.closest('tr').dataset.props, tick]));
  const reserve = () => {
    const chosen = picked();
    toolbar.style.minHeight = '';
    const heights = [null, ...kinds.values()].map(one => {
      for (const tick of ticks) tick.checked = tick === one;
      update();
      return toolbar.offsetHeight;
    });
    toolbar.style.minHeight = `${Math.max(0, ...heights)}px`;
    for (const tick of ticks) tick.checked = chosen.includes(tick);
    update();
  };
  addEventListener('pageshow', toolbar && ticks.length ? reserve : update);
  if (toolbar && ticks.length) addEventListener('resize', reserve);
}

// So does an operation on one row of a form's list.
for (const form of all('form.row')) {
  form.addEventListener('submit', event => question(event, [event.submitter.closest('tr').cells[0].textContent]));
}

// Forms: a field hides others, and some are computed anew by the panel.
const ask = async query => {
  const answer = await fetch(location.pathname, {method: 'POST', body: query});
  return new DOMParser().parseFromString(await answer.text(), 'text/xml').documentElement;
};

// What a form holds by now, but for files: they are for the one who sends it.
const entered = form => {
  const data = new FormData(form);
  for (const [name, value] of [...data]) if (value instanceof File) data.delete(name);
  return data;
};

const prepare = form => {
  const hide = name => {
    for (const id of [`field-${name}`, `page-${name}`]) {
      const part = document.getElementById(id);
      if (part && !part.matches('.bad, :has(.bad)')) part.hidden = true;
    }
  };
  const control = name => document.getElementById(`in-${name}`) || form.elements[name];
  const apply = () => {
    for (const part of all('.field, fieldset, details', form)) part.hidden = false;
    for (const input of all('[data-if], [data-else]', form)) {
      const value = input.type === 'checkbox' ? (input.checked ? 'on' : 'off') : input.value;
      const rules = (input.dataset.if || '').split(';').filter(Boolean).map(rule => rule.split('='));
      const met = rules.filter(([when]) => when === value);
      for (const [, name] of met) hide(name);
      if (!met.length) for (const name of (input.dataset.else || '').split(';').filter(Boolean)) hide(name);
    }
    // Choices that go with one value of another field, such as the sites of an owner.
    for (const select of all('select[data-depend]', form)) {
      const leader = control(select.dataset.depend);
      if (!leader) continue;
      for (const option of all('[data-for]', select)) option.hidden = option.disabled = option.dataset.for !== leader.value;
      if (select.selectedOptions[0]?.hidden !== false) select.selectedIndex = [...select.options].findIndex(option => !option.hidden);
    }
    for (const select of all('select', form)) if (!select.options.length) select.closest('.field').hidden = true;
    for (const button of all('.every', form)) button.hidden = control(button.dataset.for).options.length < 13;
    // What nobody sees can't be wanted: the browser would refuse to send the form, and not say why.
    for (const input of all('[required], [data-required]', form)) {
      input.dataset.required = 'yes';
      input.required = !input.closest('[hidden]');
    }
  };
  let step = 0, unread = null;
  const refresh = async input => {
    const query = entered(form), asked = input.asked = {}, since = ++step;
    for (const name of ['sok', 'sback', 'snext']) query.delete(name);
    query.set('sv_field', input.name);
    query.set('out', 'devel');  // with the texts of new choices
    const reply = await ask(query);
    if (input.asked !== asked) return;  // the field has changed again, and another answer is on its way
    for (const list of reply.querySelectorAll(':scope > slist')) {
      const select = control(list.getAttribute('name'));
      if (!select || !select.options) continue;
      const old = select.value;
      select.replaceChildren(...[...list.children].map(entry => {
        const word = reply.querySelector(`:scope > messages > msg[name="${CSS.escape(entry.textContent)}"]`);
        return new Option(entry.tagName === 'msg' && word ? word.textContent : entry.textContent,
                          entry.getAttribute('key') || entry.textContent);
      }));
      if ([...select.options].some(option => option.value === old)) select.value = old;
    }
    for (const node of reply.children) {
      const field = control(node.tagName);
      if (!field || node.children.length || !('value' in field) || field.typed > since) continue;
      if (field.type === 'checkbox') field.checked = node.textContent === 'on'; else field.value = node.textContent;
      if (node.hasAttribute('readonly')) field.readOnly = node.getAttribute('readonly') === 'yes';
    }
    for (const note of all('output[data-note]', form)) {
      const text = reply.querySelector(`:scope > ${note.dataset.note}`)?.textContent ?? note.value;
      if (text && text !== note.value) unread = note;
      note.value = text;
    }
    apply();
    if (unread?.closest('[hidden]')) unread = null;
  };
  // Who presses Enter, or a button at once, wants what follows from his last change, too. No answer is waited for long.
  // Until then the browser must not refuse the form for a field that the answer fills in.
  const answers = new Set();
  const follow = reply => {
    const answer = Promise.race([reply, new Promise(done => setTimeout(done, 5000))]).finally(() => {
      answers.delete(answer);
      form.noValidate = answers.size > 0;
    });
    answers.add(answer);
    form.noValidate = true;
  };
  form.addEventListener('input', ({target, inputType}) => {
    target.typed = ++step;  // and stays, whatever is answered
    target.pasted = inputType === 'insertFromPaste';
  });
  let held = null;
  // But a remark that came after he began to press, such as that the oldest backups will go, he has to read first.
  for (const act of ['pointerdown', 'keydown']) form.addEventListener(act, () => { unread = null; });
  const warn = () => {
    unread.classList.add('told');
    unread.scrollIntoView({block: 'center'});
    unread = null;
  };
  // A login ends when nothing is asked for an hour, and what came then would be lost. So he logs in beside it first.
  const ended = form.querySelector('.ended'), advice = ended?.textContent;
  const greet = async () => {
    stayed = Date.now();
    const reply = await ask(new URLSearchParams({func: 'whoami', out: 'xml', made_for: form.elements.made_for.value})).catch(() => null);
    if (reply) {
      ended.hidden = !reply.querySelector(':scope > error');
      // An administrator who works as a customer has to go on as him there, too.
      ended.firstChild.textContent = reply.querySelector(':scope > error[object=made_for] > msg')?.textContent || advice;
    }
    if (!ended.hidden) unread = ended;
  };
  form.addEventListener('input', () => { if (ended?.hidden && Date.now() - stayed > 60000) greet(); });
  form.addEventListener('submit', event => {
    if (unread) return event.preventDefault(), warn();
    if (ended && (!ended.hidden || Date.now() - stayed > 60000)) follow(greet());
    if (!answers.size || !form.requestSubmit) return;
    event.preventDefault();
    held = event;
    Promise.allSettled(answers).then(() => { if (held === event) unread ? warn() : form.requestSubmit(event.submitter); });
  });
  addEventListener('beforeunload', () => { held = null; });  // "Cancel" was pressed meanwhile
  // What is in a folder of a tree comes when the folder is chosen.
  const unfold = async tree => {
    const [folder] = tree.selectedOptions, query = entered(form);
    delete folder.dataset.collapsed;
    query.delete('sok');
    query.set('sv_field', tree.name);
    query.set('out', 'xml');
    const indent = folder.text.match(/^\u00a0*/)[0] + '\u00a0'.repeat(3);
    let entries = all(':scope > tlist > val', await ask(query));
    // The answer for a home begins with the home itself.
    if (entries.length === 1 && entries[0].getAttribute('key') === folder.value) entries = all(':scope > tlist > val', entries[0]);
    folder.after(...entries.map(entry => {
      const collapsed = entry.hasAttribute('collapsed');
      const option = new Option(indent + entry.firstChild.textContent + (collapsed ? '/…' : ''), entry.getAttribute('key'));
      if (collapsed) option.dataset.collapsed = 'yes';
      return option;
    }));
    folder.text = folder.text.replace(/…$/, '');
  };
  // The panel says at once what is wrong with a value, and shows a good one as it will be kept. Only an international name
  // stays as people write it.
  const check = async input => {
    const {value, name, dataset, type} = input;
    const reply = await ask(new URLSearchParams({func: `check.${dataset.check}`, args: dataset.checkargs || '', name, value,
                                                 funcname: form.elements.func.value, out: 'xml'}));
    if (input.value !== value) return;
    const field = input.closest('.field');
    for (const old of all('.wrong', field)) old.remove();
    const error = reply.querySelector(':scope > error[type=value] > msg'), good = reply.querySelector(':scope > value');
    if (good && type === 'text' && !good.textContent.includes('xn--')) input.value = good.textContent;
    input.setAttribute('aria-invalid', Boolean(error));
    if (!error) return;
    const note = Object.assign(document.createElement('small'), {className: 'wrong', textContent: error.textContent});
    note.setAttribute('role', 'alert');
    field.append(note);
  };
  // A good password, shown so that it can be passed on. These 64 letters and digits are hard to mistake for others.
  for (const button of all('.suggest', form)) {
    button.hidden = false;
    button.addEventListener('click', () => {
      const letters = 'abcdefghijkmnpqrstuvwxyzABCDEFGHJKLMNPQRSTUVWXYZ23456789-+=_%@#*';
      const password = [...crypto.getRandomValues(new Uint8Array(16))].map(byte => letters[byte % letters.length]).join('');
      // A form may ask for several passwords, each with a field that repeats it.
      const again = control(button.dataset.again);
      for (const field of again ? [button.previousElementSibling, again] : all('[autocomplete=new-password]', form)) Object.assign(field, {type: 'text', value: password});
    });
  }
  // Nobody clicks on each user of a whole server.
  for (const button of all('.every', form)) button.addEventListener('click', () => {
    const select = control(button.dataset.for);
    for (const option of select.options) option.selected = !option.disabled;
    select.dispatchEvent(new Event('change', {bubbles: true}));
  });
  // What such a button has saved is in its answer, and the next press needs that.
  for (const button of all('[data-refresh]', form)) button.addEventListener('click', async () => {
    button.disabled = true;
    try { await refresh(button); } finally { button.disabled = false; }
  });
  form.addEventListener('change', event => {
    // A mail's blanks can be others that nobody sees, and an SPF record doesn't hold with them. What is pasted often ends
    // with one, or from a text in Arabic or Hebrew with a mark for the direction, but a typed one can be meant, as the two
    // around a word in a mail rule.
    if (event.target.type === 'text') {
      const text = event.target.value.replaceAll('\u00a0', ' ');
      event.target.value = event.target.pasted ? text.replace(/^[\s\p{Cf}]+|[\s\p{Cf}]+$/gu, '') : text;
    }
    apply();
    if (event.target.dataset.check) check(event.target);
    if (event.target.selectedOptions?.[0]?.dataset.collapsed) unfold(event.target);
    if (event.target.dataset.setvalues) follow(refresh(event.target));
  });
  apply();
};
all('form.sheet').forEach(prepare);

// A file that was opened for a part of its text shows that.
for (const {value, form} of all('[name=highlight_content]')) {
  const text = form.querySelector('textarea'), whole = text.value, part = value.replace(/\r\n?/g, '\n');
  const start = part ? whole.indexOf(part) : -1;
  if (start < 0) continue;
  text.value = whole.slice(0, start);
  const above = text.scrollHeight;
  text.value = whole;
  text.focus();
  text.setSelectionRange(start, start + part.length);
  text.scrollTop = above - text.clientHeight / 2;
}

// A filter opens above its list.
async function openFilter(address) {
  const page = new DOMParser().parseFromString(await (await fetch(address)).text(), 'text/html');
  const form = page.querySelector('form.sheet'), dialog = document.createElement('dialog');
  if (!form) return location.assign(address);
  dialog.className = 'ask';
  dialog.setAttribute('aria-label', page.querySelector('h1').textContent);
  dialog.append(page.querySelector('h1'), form);
  document.body.append(dialog);
  prepare(form);
  form.querySelector('.actions a').addEventListener('click', event => { event.preventDefault(); dialog.close(); });
  dialog.addEventListener('close', () => dialog.remove());
  dialog.showModal();
}

let stayed = Date.now();  // when the panel last heard that somebody is there

// Long work shows how far it is.
function watch(form, button) {
  const id = crypto.randomUUID ? crypto.randomUUID() : String(Math.random()).slice(2);
  const mark = form.elements.progressid || document.createElement('input');
  form.append(Object.assign(mark, {type: 'hidden', name: 'progressid', value: id}));
  const bar = document.createElement('progress'), note = document.createElement('span');
  const question = new URLSearchParams({func: 'progress.get', elid: id, out: 'xml'});
  sessionStorage.setItem('progress', `${location.pathname}?${question}`);  // for the front server's "Still working"
  const look = async () => {
    const state = await ask(question);
    if (state.querySelector(':scope > running')) sent = Date.now();
    // The work is done and this page still here: it was a download. Or the request is still on its way.
    else if (!state.querySelector(':scope > ok[reason=noprogress]') || Date.now() - sent > 5000) return bar.remove(), note.remove();
    const part = name => Number(state.querySelector(`:scope > ${name}`)?.textContent || 0);
    if (part('steps')) Object.assign(bar, {max: part('steps'), value: part('done')});
    note.textContent = state.querySelector(':scope > comment')?.textContent || '';
    setTimeout(look, 1000);
  };
  setTimeout(() => { if (button) button.after(bar, note); look(); }, 700);
  // The panel hears of an upload only when all of it is there, which can take hours.
  if (all('[type=file]', form).some(input => input.files.length)) setInterval(() => { if (Date.now() - sent < 864e5) ask(new URLSearchParams({func: 'whoami', out: 'xml'})).catch(() => {}); }, 60000);
}

// What waits for attention.
if (document.querySelector('header .who')) {
  ask(new URLSearchParams({func: 'notify', out: 'devel'})).then(reply => {
    for (const item of reply.querySelectorAll('notify > item')) {
      // "problems.edit&elid=...", whose element is written as it is; or a topic of the documentation.
      const [func, elid] = item.getAttribute('action').split(/&elid=(.*)/s);
      const page = item.getAttribute('type') === 'help' ? {func: 'problems'} : elid ? {func, elid} : {func};
      const link = document.createElement('a');
      link.className = 'count';
      link.href = `?${new URLSearchParams(page)}`;
      link.textContent = item.textContent;
      link.title = reply.querySelector(`msg[name="hint_${CSS.escape(item.getAttribute('name'))}"]`)?.textContent || '';
      link.setAttribute('aria-label', link.title || link.textContent);
      document.querySelector('header .who').prepend(link);
      const start = document.querySelector('.blocks');
      if (start && link.title) start.before(Object.assign(link.cloneNode(), {className: 'notice warn', textContent: link.title}));
    }
  }).catch(() => {});
}
