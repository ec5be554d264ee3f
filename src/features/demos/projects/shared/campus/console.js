/**
 * Draws the admin's figures, student rows and course items, and carries a notice from its form to
 * the server. readNotice gives the trimmed fields, publish sends them, and PUBLISHED holds the two
 * messages in the shape that act() takes.
 */
const adminKpis = ({ students = 0, courses = 0, notices = 0, assignments = 0 }) => html`
  ${kpi('Students', students, 'Active learners')}
  ${kpi('Courses', courses, 'This term')}
  ${kpi('Notices', notices, 'Published updates')}
  ${kpi('Assignments', assignments, 'Across catalog')}`;

const studentRow = ({ id, name, email, year, department }) => html`
  <tr data-key="${id}"><td><b>${name}</b><br />${email}</td><td>${year}</td><td>${department}</td></tr>`;

const courseItem = ({ id, code, title, color }, when, actions) => html`
  <li class="course-item" style="--accent: ${color || '#d4af6e'}" data-key="${id}">
    <div>${titleAnd(join(code, title), when)}</div>
    ${actions}
  </li>`;

function readNotice() {
  const { title, body, audience } = at('noticeForm').elements;
  return { title: title.value.trim(), body: body.value.trim(), audience: audience.value };
}

async function publish(notice) {
  await api('/api/admin/notices', { method: 'POST', body: JSON.stringify(notice) });
  // Reached only when the server accepted, since api throws otherwise; a refused notice keeps its
  // text.
  at('noticeForm').reset();
}

const PUBLISHED = { done: 'Notice published', failed: 'Could not publish' };
