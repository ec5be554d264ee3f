// ---- markup

const ENTITIES = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#39;' };
const esc = (text) => String(text ?? '').replace(/[&<>"']/g, (sign) => ENTITIES[sign]);

class Markup {
  constructor(text) {
    this.text = text;
  }
}

/** Markup in which every value is only text: html`<p>${name}</p>`. Lists are joined, markup inside stays markup. */
function html(texts, ...values) {
  const put = (value) => {
    if (value === undefined || value === null || value === false) return '';
    if (value instanceof Markup) return value.text;
    return Array.isArray(value) ? value.map(put).join('') : esc(value);
  };
  return new Markup(String.raw({ raw: texts }, ...values.map(put)));
}

/**
 * Brings an element up to date and touches only what differs: the focus, a pressed button, a scrolled list and a
 * running transition stay. In a list that grows at its top, each item carries its own `data-key`.
 */
function show(element, markup) {
  const next = document.createElement('template');
  next.innerHTML = markup.text.trim();
  matchChildren(element, next.content);
}

function matchChildren(now, next) {
  const keyOf = (node) => node.dataset?.key;
  const wanted = new Set([...next.children].map(keyOf));
  const known = new Map();
  for (const child of [...now.children]) {
    const key = keyOf(child);
    if (key === undefined) continue;
    if (wanted.has(key)) known.set(key, child);
    else child.remove();
  }
  let at = now.firstChild;
  for (const child of [...next.childNodes]) {
    const key = keyOf(child);
    const isSame = at && at.nodeName === child.nodeName && keyOf(at) === undefined;
    const found = key === undefined ? isSame && at : known.get(key);
    if (!found) {
      now.insertBefore(child, at);
      continue;
    }
    if (found === at) at = at.nextSibling;
    else now.insertBefore(found, at);
    match(found, child);
  }
  while (at) {
    const after = at.nextSibling;
    at.remove();
    at = after;
  }
}

function match(now, next) {
  if (now.nodeType !== Node.ELEMENT_NODE) {
    if (now.data !== next.data) now.data = next.data;
    return;
  }
  // A button that waits for its answer keeps what says so.
  if (!now.hasAttribute('aria-busy')) {
    for (const { name } of [...now.attributes]) if (!next.hasAttribute(name)) now.removeAttribute(name);
    for (const { name, value } of next.attributes) {
      if (now.getAttribute(name) !== value) now.setAttribute(name, value);
    }
  }
  matchChildren(now, next);
}
