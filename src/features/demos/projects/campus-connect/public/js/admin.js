/**
 * Fills the admin's home from one dashboard request and publishes notices from its form. Control
 * starts in boot, which goes on only if ensureAuth gives back an admin; it fills the header, then
 * calls load to fetch and draw the page. After a notice is published, load runs again, so figures
 * and list come from the server and not from a guess in the page. A 401 there clears the session
 * and leads to the login page.
 */
const { api, ensureAuth, clearSession, showToast } = CampusAPI;

// @include markup.js

// @include campus/words.js

// @include campus/console.js

// ---- the admin's home

const renderKpis = (stats) => show(at('kpiRow'), adminKpis(stats));
const renderStudents = (students) => show(at('studentTable'), html`${students.map(studentRow)}`);
const renderCourses = (courses) =>
  show(at('courseList'), html`${courses.map((course) => courseItem(course, courseMeta(course)))}`);

function renderNotices(notices) {
  const item = (notice) => noticeItem(notice, notice.audience, fmtDateTime(notice.created_at));
  showAll(at('noticeList'), notices.map(item), 'No notices yet — publish one above.');
}

async function load() {
  try {
    const { stats, notices, students, courses } = await api('/api/admin/dashboard');
    renderKpis(stats);
    renderNotices(notices);
    renderStudents(students);
    renderCourses(courses);
  } catch (error) {
    if (error.status === 401) leave();
  }
}

function leave() {
  clearSession();
  location.replace('/login.html');
}

at('noticeForm').addEventListener('submit', async (event) => {
  event.preventDefault();
  try {
    await publish(readNotice());
    showToast(PUBLISHED.done);
    await load();
  } catch (error) {
    showToast(error.message || PUBLISHED.failed);
  }
});

async function boot() {
  const user = await ensureAuth('admin');
  if (!user) return;
  at('avatar').textContent = user.avatar || 'AD';
  at('userName').textContent = user.name;
  at('userMeta').textContent = user.department || 'Administration';
  // The second leave runs when the request fails, so logging out works even without the server.
  at('logoutBtn').onclick = () => api('/api/logout', { method: 'POST' }).then(leave, leave);
  await load();
}

boot();
