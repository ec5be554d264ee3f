// ---- how the portal writes what it shows

const inWords = (options) => (time) => {
  // Date would read null as 0, the start of 1970, so a null time is replaced before it gets there.
  const date = new Date(time ?? '');
  // Text that is no date gives an invalid Date, whose time is NaN; toLocaleString would print
  // "Invalid Date" for it. The empty locale list means the viewer's own.
  return Number.isNaN(date.getTime()) ? '' : date.toLocaleString([], options);
};
const fmtDate = inWords({ month: 'short', day: 'numeric' });
const fmtDateTime = inWords({ month: 'short', day: 'numeric', hour: '2-digit', minute: '2-digit' });

const at = (id) => document.getElementById(id);
/**
 * Missing or empty parts drop out together with their dot: join('Physics', undefined, 'Mon') gives
 * "Physics · Mon". A bare number 0 would drop out too.
 */
const join = (...parts) => parts.filter(Boolean).join(' · ');
const emptyState = (text) => html`<p class="empty-state">${text}</p>`;

function showAll(list, items, none) {
  // A ul may hold only li elements, so there the note for an empty list is an li, and elsewhere a
  // paragraph.
  const empty = list.matches('ul') ? html`<li class="empty-state">${none}</li>` : emptyState(none);
  // show reads markup.text, which an array lacks; html wraps the items and joins them.
  show(list, items.length ? html`${items}` : empty);
}

/**
 * The credits are text before join sees them, so 0 still shows as "0 credits".
 */
const courseMeta = ({ faculty, credits, schedule }) => join(faculty, `${credits} credits`, schedule);

const STATUS_TAGS = {
  overdue: html`<span class="tag tag--bad">Overdue</span>`,
  submitted: html`<span class="tag tag--ok">Submitted</span>`,
  upcoming: html`<span class="tag tag--info">Upcoming</span>`,
};
/**
 * A status without an entry above, a missing one included, reads as due soon.
 */
const statusTag = (status) => STATUS_TAGS[status] ?? html`<span class="tag tag--warn">Due soon</span>`;

const kpi = (label, value, hint) => html`
  <div class="kpi">
    <p class="kpi__label">${label}</p>
    <p class="kpi__value">${value}</p>
    <p class="kpi__hint">${hint}</p>
  </div>`;

const quickLink = (label, title, hint, address) => html`
  <a class="quick-link" href="${address}">
    <span class="quick-link__label">${label}</span>
    <span class="quick-link__title">${title}</span>
    <span class="quick-link__hint">${hint}</span>
  </a>`;

/** A row of a list: its tag, what it says, and what can be done. */
const item = (key, tag, texts, actions) => html`
  <li data-key="${key}">
    ${tag}
    <div>${texts}</div>
    ${actions && html`<div class="actions">${actions}</div>`}
  </li>`;

const titleAnd = (title, when) => html`<p class="title">${title}</p><p class="when">${when}</p>`;

/**
 * The id becomes the row's data-key, by which matchChildren finds the same row again at the next
 * show.
 */
const assignmentItem = ({ id, title, status }, when, actions) =>
  item(id, statusTag(status), titleAnd(title, when), actions);

/**
 * Passes no actions: item then yields undefined in their place, and html writes nothing for it.
 */
const noticeItem = ({ id, title, body }, tag, when) =>
  item(
    id,
    html`<span class="tag tag--info">${tag}</span>`,
    html`<p class="title">${title}</p><p class="body">${body}</p>${when && html`<p class="when">${when}</p>`}`,
  );
