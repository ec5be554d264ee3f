// @include page.js

// ---- a board in everyday words: figures at its top, alerts at its side

const at = (id) => document.getElementById(id);

const figure = ({ label, value, hint, state }) => html`
  <p class="figure ${state || ''}"><span>${label}</span><b>${value}</b><span class="hint">${hint}</span></p>`;

/** The newest ten. `tags` gives the word and the state for a severity. */
const alertItems = (alerts, tags, none) =>
  alerts.length
    ? alerts.slice(0, 10).map((alert) => alertItem(alert, tags))
    : html`<li class="none">${none}</li>`;

function alertItem({ id, severity, message, created_at }, tags) {
  const [tag, state] = tags[severity] ?? ['Info', 'info'];
  return html`
    <li class="${state}" data-key="${id}">
      <time>${timeOf(created_at)}</time>
      <span class="word">${tag}</span>
      <p>${message}</p>
    </li>`;
}
