// @include campus/portal.js

// ---- what the student's pages have in common

function fillUser({ avatar, name, department, year }) {
  at('avatar').textContent = avatar || 'ST';
  at('userName').textContent = name || 'Student';
  at('userMeta').textContent = `${department ?? ''} · ${year ?? ''}`;
}

const requireStudent = (load) => requireRole('student', load);

/**
 * The id may come as text, as from a data attribute, and is sent as a number.
 */
const drop = (courseId) => send('POST', '/api/student/drop', { course_id: Number(courseId) });

/**
 * Two of the three options of act(); the caller adds renew.
 */
const SUBMITTED = { done: 'Assignment submitted', failed: 'Could not submit' };

const detailStat = (label, value) => html`<p class="detail-stat"><span>${label}</span><b>${value}</b></p>`;

// @include campus/coursework.js
