/**
 * Fills the student's home from one dashboard request and lets assignments be submitted from the
 * list. Control starts in boot, which stops unless ensureAuth gives back a student; it fills the
 * header, then load fetches and draws everything. A submission ends in another load, so the new
 * state is read back from the server. A 401 there clears the session and leads to the login page.
 */
const { api, ensureAuth, clearSession, showToast } = CampusAPI;

// @include markup.js

// @include campus/words.js

// @include campus/coursework.js

// ---- the student's home

const renderKpis = (stats) => show(at('kpiRow'), studentKpis(stats));

function renderCourses(courses) {
  const card = (entry) => enrolledCard(entry, join(entry.course.faculty, entry.course.schedule));
  show(at('courseGrid'), html`${courses.map(card)}`);
}

function renderAssignments(assignments) {
  const item = (assignment) => {
    const { course, due_at } = assignment;
    return assignmentItem(assignment, join(course.code, `Due ${fmtDate(due_at)}`), submitButton(assignment));
  };
  showAll(at('assignmentList'), assignments.map(item), 'No assignments right now.');
}

function renderNotices(notices) {
  const item = (notice) => noticeItem(notice, 'Notice', join(notice.author, fmtDate(notice.created_at)));
  showAll(at('noticeList'), notices.map(item), 'No notices yet.');
}

async function load() {
  try {
    const { stats, courses, assignments, notices } = await api('/api/student/dashboard');
    renderKpis(stats);
    renderCourses(courses);
    renderAssignments(assignments);
    renderNotices(notices);
  } catch (error) {
    if (error.status === 401) leave();
  }
}

function leave() {
  clearSession();
  location.replace('/login.html');
}

// Listens on the list and not on its buttons, because each load draws the items anew.
at('assignmentList').addEventListener('click', async ({ target }) => {
  const button = target.closest('button[data-submit]');
  if (!button) return;
  // Blocks a second click while the request runs; only a failure enables the button again.
  button.disabled = true;
  try {
    await submit(button.dataset.submit);
    showToast('Assignment marked as submitted');
    await load();
  } catch (error) {
    showToast(error.message || 'Could not submit');
    button.disabled = false;
  }
});

async function boot() {
  const user = await ensureAuth('student');
  if (!user) return;
  at('avatar').textContent = user.avatar || 'ST';
  at('userName').textContent = user.name;
  at('userMeta').textContent = `${user.department} · ${user.year}`;
  // "Ada Lovelace" gives "Ada"; a missing name gives "Student".
  const first = (user.name || 'Student').split(' ')[0];
  at('welcomeLine').textContent = `Welcome back, ${first} — here is your semester at a glance.`;
  at('logoutBtn').onclick = () => api('/api/logout', { method: 'POST' }).then(leave, leave);
  await load();
}

boot();
