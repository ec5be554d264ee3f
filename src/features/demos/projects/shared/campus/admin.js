// @include campus/portal.js

// ---- what the admin's pages have in common

function fillUser({ avatar, name, department }) {
  at('avatar').textContent = avatar || 'AD';
  at('userName').textContent = name || 'Admin';
  at('userMeta').textContent = department || 'Administration';
}

/**
 * requireRole calls fillUser by name, so the one above has to be there before the page starts.
 */
const requireAdmin = (load) => requireRole('admin', load);

const courseOption = ({ code, title }) => `${code} — ${title}`;

/**
 * The value is the record's id; an empty list gives one option with an empty value.
 */
const options = (records, nameOf, none) =>
  records.length
    ? html`${records.map((record) => html`<option value="${record.id}">${nameOf(record)}</option>`)}`
    : html`<option value="">${none}</option>`;

// @include campus/console.js
