/**
 * Draws a student's courses, attendance and figures, and hands in assignments. enrolledCard splits
 * the course from its enrollment and puts the meter into a courseCard. Attendance is held between
 * 0 and 100, and what is not a number counts as 0, so it can serve as the width of the bar.
 */
const attendanceOf = ({ attendance_pct }) => Math.min(100, Math.max(0, Number(attendance_pct) || 0));

const meter = (pct, result) => html`
  <div class="meter">
    <p class="meter__row"><span>Attendance</span><span>${result}</span></p>
    <div class="bar"><i style="width: ${pct}%"></i></div>
  </div>`;

const courseCard = ({ id, code, title, color }, meta, more) => html`
  <article class="course" style="--accent: ${color || '#d4af6e'}" data-key="${id}">
    <p class="course__code">${code}</p>
    <h3 class="course__title">${title}</h3>
    <p class="course__meta">${meta}</p>
    ${more}
  </article>`;

/** A course of one's own, with attendance and grade. */
const enrolledCard = ({ course, ...enrollment }, meta, more) => {
  const pct = attendanceOf(enrollment);
  return courseCard(course, meta, html`${meter(pct, `${pct}% · Grade ${enrollment.grade}`)}${more}`);
};

const openCourse = (id) => html`<a class="course__open" href="/course.html?id=${id}">Open course →</a>`;

/**
 * Gives false for any other status, so no button stands for it. The id in data-submit is what
 * submit() needs.
 */
const submitButton = ({ id, status }) =>
  ['pending', 'overdue'].includes(status) &&
  html`<button type="button" class="btn btn--ghost btn--sm" data-submit="${id}">Mark submitted</button>`;

/**
 * The id becomes part of the path, so it is encoded.
 */
const submit = (id) => api(`/api/student/assignments/${encodeURIComponent(id)}/submit`, { method: 'POST' });

const studentKpis = ({ courses = 0, avgAttendance = 0, pendingAssignments = 0, notices = 0 }) => html`
  ${kpi('Courses', courses, 'Enrolled this term')}
  ${kpi('Attendance', `${avgAttendance}%`, 'Average across courses')}
  ${kpi('Due / open', pendingAssignments, 'Assignments to finish')}
  ${kpi('Notices', notices, 'Campus updates')}`;
