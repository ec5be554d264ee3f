/**
 * The campus portal: its pages in `public/`, and a JSON API for students and admins over data/campus.json. Each route
 * reads the whole store, changes it and writes it back before the next one runs.
 */
const { randomBytes } = require('node:crypto');
const fs = require('node:fs');
const path = require('node:path');
const express = require('express');
const { readStore, writeStore, nextId, hashPassword, verifyPassword } = require('./database/db');

/**
 * An unset, non-numeric or zero PORT gives NaN or 0, and so falls back to 3852.
 */
const PORT = Number(process.env.PORT) || 3852;
/**
 * The order matters: a new course without a valid colour takes the next one in turn.
 */
const COURSE_COLORS = ['#3b82f6', '#14b8a6', '#f59e0b', '#0ea5e9', '#d4af6e', '#a78bfa', '#f472b6'];
const DAYS = ['Mon', 'Tue', 'Wed', 'Thu', 'Fri'];
/**
 * The values an admin may give a new assignment; anything else becomes 'pending'.
 */
const STATUSES = ['pending', 'upcoming', 'overdue', 'submitted'];

const app = express();

// @include own-pages.js

// @include listen.js

app.use(express.json());
app.use(
  express.static(path.join(__dirname, 'public'), {
    etag: false,
    lastModified: false,
    // With no validators and no-store, the browser fetches the pages anew each time, so an edited
    // file shows on the next load.
    setHeaders: (response) => response.setHeader('Cache-Control', 'no-store'),
  }),
);

// ---- answers

/** What the person is told instead of an answer. */
class Refusal extends Error {
  constructor(status, message) {
    super(message);
    this.status = status;
  }
}

/**
 * Throws and never returns false, so a route can list its conditions in order and everything after
 * them may rely on them. The Refusal ends up in the error handler at the end, which uses its
 * status.
 */
function need(condition, status, message) {
  if (!condition) throw new Refusal(status, message);
}

/** Sends what the handler gives back. */
const answer = (handle) => (request, response) => response.json({ ok: true, ...handle(request, response) });

/**
 * Missing and null become '', so a check for an empty text also covers an absent field; a number
 * such as 0 becomes '0'.
 */
const textOf = (value) => String(value ?? '').trim();
const now = () => new Date().toISOString();

// ---- sessions

const SESSIONS_FILE = path.join(__dirname, 'data', 'sessions.json');

/** Who is signed in, by token. They outlive a restart. */
const sessions = new Map(readSessions());

/**
 * Called while the module loads, so SESSIONS_FILE has to be defined above the map.
 */
function readSessions() {
  try {
    return Object.entries(JSON.parse(fs.readFileSync(SESSIONS_FILE, 'utf8')));
  } catch {
    // No file yet, or one that cannot be parsed, means starting with nobody signed in.
    return [];
  }
}

/**
 * Writes the whole map, so it has to be called after each change to a session, including a change
 * to its fields in place.
 */
function saveSessions() {
  try {
    fs.mkdirSync(path.dirname(SESSIONS_FILE), { recursive: true });
    fs.writeFileSync(SESSIONS_FILE, JSON.stringify(Object.fromEntries(sessions), null, 2));
  } catch {
    // They last until the server ends.
  }
}

/**
 * Shared by login and registration. It makes 24 random bytes into a token of 48 hex digits and
 * hands it out twice, as a cookie and in the answer, since a request may bring it back either way.
 */
function openSession(user, response) {
  const token = randomBytes(24).toString('hex');
  const { id: userId, role, email, name, avatar, department, year } = user;
  // The session keeps its own copy of the person's fields, without the password. The email is kept
  // because auth compares it with the store, and the profile route has to update this copy too.
  sessions.set(token, { userId, role, email, name, avatar, department, year });
  saveSessions();
  response.setHeader('Set-Cookie', `campus_token=${token}; Path=/; SameSite=Lax`);
  return { token, user: publicUser(user) };
}

/** The tokens that a request brings. A page in a frame of another site has no cookie: its header does. */
function tokensOf({ headers }) {
  // "Bearer abc" gives "abc"; a missing header gives '', which the filter below drops.
  const bearer = textOf(headers.authorization).replace(/^Bearer\s*/i, '');
  const cookie = /(?:^|;\s*)campus_token=([^;]*)/.exec(headers.cookie ?? '')?.[1] ?? '';
  return [bearer, cookie].filter(Boolean);
}

/** Who asks. A session ends with its person: after a new seed, the same id may be somebody else. */
function auth(request, store) {
  // Tries each token in turn, header first, so an outdated header does not hide a valid cookie.
  for (const token of tokensOf(request)) {
    const session = sessions.get(token);
    // An unknown token has no session, so the id comparison fails first and session.email is not
    // read.
    const user = store.users.find(({ id, email }) => id === session?.userId && email === session.email);
    if (user) return { token, session, user };
  }
  throw new Refusal(401, 'Not signed in');
}

/**
 * The refusals by role; without a role the condition in signedIn already holds and the missing
 * text is not used.
 */
const ONLY = { student: 'Students only', admin: 'Admins only' };

/** A route for those who are signed in, or for one role alone. */
const signedIn = (role) => (handle) =>
  answer((request) => {
    // Read anew for each request, and the same object goes to auth and to the handler. The user
    // that auth finds is therefore a record inside this store, and changing it before writeStore
    // changes what is saved.
    const store = readStore();
    const asking = auth(request, store);
    // 401 comes from auth for nobody; 403 is for somebody with another role.
    need(!role || asking.session.role === role, 403, ONLY[role]);
    const { params, query, body } = request;
    return handle({ ...asking, store, params, query, body });
  });

/**
 * The wrappers the routes use: anyone passes on the raw request and response, the others a single
 * object with store, user, session, token, params, query and body.
 */
const anyone = answer;
const member = signedIn();
const student = signedIn('student');
const admin = signedIn('admin');

// ---- people

/** All that leaves the server of a user. */
function publicUser({ id, email, role, name, department, year, avatar }) {
  return { id, email, role, name, department, year, avatar };
}

/**
 * "Ada Lovelace King" gives "AL", as only the first two words count; a blank name gives "ST".
 */
function initials(name) {
  const words = (name || 'ST').trim().split(/\s+/).slice(0, 2);
  return words.map((word) => word.charAt(0).toUpperCase()).join('') || 'ST';
}

/**
 * Serves both registration and the admin's form. The role is set here and not taken from the body,
 * so neither way can create an admin.
 */
function createStudent(store, body) {
  // Stored in lower case, and login lowers its input too, so "Ada@X" and "ada@x" are one account.
  const email = textOf(body.email).toLowerCase();
  // Not trimmed, unlike the other fields: spaces at the ends are part of the password.
  const password = String(body.password ?? '');
  const name = textOf(body.name);
  need(email.includes('@'), 400, 'Valid email is required');
  need(password.length >= 4, 400, 'Password must be at least 4 characters');
  need(name, 400, 'Full name is required');
  need(!store.users.some((user) => user.email === email), 400, 'An account with this email already exists');
  const user = {
    id: nextId(store, 'user'),
    email,
    password: hashPassword(password),
    role: 'student',
    name,
    department: textOf(body.department) || 'Computer Science',
    year: textOf(body.year) || '1st Year',
    avatar: initials(name),
  };
  store.users.push(user);
  writeStore(store);
  return user;
}

app.get(
  '/api/health',
  anyone(() => ({ name: 'VevozuDarurar', port: PORT })),
);

app.post(
  '/api/login',
  anyone(({ body }, response) => {
    const email = textOf(body.email).toLowerCase();
    const user = readStore().users.find((one) => one.email === email);
    // An unknown email and a wrong password get the same answer; user is tested first because
    // there is no hash to compare without one.
    need(user && verifyPassword(body.password ?? '', user.password), 401, 'Invalid email or password');
    return openSession(user, response);
  }),
);

// createStudent throws on bad input, so a session is opened only for an account that has been
// written.
app.post(
  '/api/register',
  anyone(({ body }, response) => openSession(createStudent(readStore(), body), response)),
);

// Answers from the session and gives the token back, so a page that came with only the cookie can
// store the token.
app.get(
  '/api/me',
  member(({ session, token }) => ({ user: session, token })),
);

app.post(
  '/api/logout',
  anyone((request, response) => {
    // With no known token this deletes undefined, which does nothing, so logging out twice still
    // succeeds.
    sessions.delete(tokensOf(request).find((token) => sessions.has(token)));
    saveSessions();
    // Max-Age=0 makes the browser drop the cookie; path and name have to match those in
    // openSession.
    response.setHeader('Set-Cookie', 'campus_token=; Path=/; Max-Age=0; SameSite=Lax');
  }),
);

app.get('/', (_request, response) => response.redirect('/login.html'));

// ---- what a student sees

const withCourse = (store) => (record) => ({
  ...record,
  course: store.courses.find(({ id }) => id === record.course_id) ?? null,
});

/**
 * Compares strictly, so the id has to be a number already; the routes convert it with Number
 * first.
 */
const hasCourse = ({ courses }, courseId) => courses.some(({ id }) => id === courseId);
/**
 * Fits enrollments and enrollment requests alike, as both carry user_id and course_id.
 */
const isOf = (userId, courseId) => (record) => record.user_id === userId && record.course_id === courseId;

/** Compares two records by a text of theirs, as ISO times can be. */
const by = (field) => (a, b) => (a[field] < b[field] ? -1 : Number(a[field] > b[field]));

/**
 * The one place where a student's view is worked out; the student routes take their parts from it,
 * so figures and lists follow the same rules.
 */
function studentBundle({ store, user }) {
  const mine = store.enrollments.filter(({ user_id }) => user_id === user.id);
  // An enrollment whose course is gone from the store is left out, so the callers can read course
  // without a check.
  const courses = mine.map(withCourse(store)).filter(({ course }) => course);
  const isMine = ({ course_id }) => courses.some((entry) => entry.course_id === course_id);
  const assignments = store.assignments.filter(isMine).map(withCourse(store)).sort(by('due_at'));
  const notices = store.notices.filter(({ audience }) => audience === 'all' || audience === 'students');
  // The swapped arguments put the newest first. The filter above made a new array, so the order in
  // the store is untouched.
  notices.sort((a, b) => by('created_at')(b, a));
  // A missing or unreadable percentage counts as 0. With 85 and 90 the sum is 175, and 175 / 2 =
  // 87.5 rounds to 88; without courses the divisor is 1 and the average 0.
  const attended = courses.reduce((sum, { attendance_pct }) => sum + (Number(attendance_pct) || 0), 0);
  const stats = {
    courses: courses.length,
    avgAttendance: Math.round(attended / (courses.length || 1)),
    pendingAssignments: assignments.filter(({ status }) => ['pending', 'overdue'].includes(status)).length,
    notices: notices.length,
  };
  return { courses, assignments, notices, stats };
}

app.get(
  '/api/student/dashboard',
  student((asking) => {
    const { stats, courses, assignments, notices } = studentBundle(asking);
    // Cut only here, after the figures were counted, so the counts may be higher than the number
    // of items sent.
    return { stats, courses, assignments: assignments.slice(0, 6), notices: notices.slice(0, 5) };
  }),
);

app.get(
  '/api/student/courses',
  student((asking) => {
    const { courses, stats } = studentBundle(asking);
    return { courses, stats };
  }),
);

app.get(
  '/api/student/courses/:id',
  student((asking) => {
    const { courses, assignments } = studentBundle(asking);
    // Route parameters are texts, hence the String around the id.
    const isMeant = ({ course_id }) => String(course_id) === asking.params.id;
    // Searches the student's own courses only, so a course they have not joined answers 404 just
    // like one that does not exist.
    const enrollment = courses.find(isMeant);
    need(enrollment, 404, 'Course not found');
    return { enrollment, course: enrollment.course, assignments: assignments.filter(isMeant) };
  }),
);

app.get(
  '/api/student/assignments',
  student((asking) => {
    const { assignments, stats } = studentBundle(asking);
    const wanted = textOf(asking.query.status) || 'all';
    // Keeps an assignment if its own status is wanted or if 'all' is; a blank status in the query
    // counts as 'all'.
    return { assignments: assignments.filter(({ status }) => [status, 'all'].includes(wanted)), stats };
  }),
);

app.post(
  '/api/student/assignments/:id/submit',
  student(({ store, user, params }) => {
    const assignment = store.assignments.find(({ id }) => String(id) === params.id);
    need(assignment, 404, 'Assignment not found');
    // Checked after the assignment is found, because the course to test comes from it.
    const isEnrolled = store.enrollments.some(isOf(user.id, assignment.course_id));
    need(isEnrolled, 403, 'Not enrolled in this course');
    Object.assign(assignment, { status: 'submitted', submitted_at: now() });
    writeStore(store);
    return { assignment };
  }),
);

app.get(
  '/api/student/notices',
  student((asking) => ({ notices: studentBundle(asking).notices })),
);

/** "Mon / Wed 9:00" gives both days and "09:00"; anything else gives no days. */
function parseSchedule(schedule) {
  const [, names, time] = /^(.*?)\s+(\d{1,2}:\d{2})$/.exec(textOf(schedule)) ?? [];
  if (!time) return { days: [] };
  // The padding lets the timetable sort times as text: "9:00" would come after "10:00", but
  // "09:00" comes before it.
  return { days: names.split('/').map(textOf).filter(Boolean), time: time.padStart(5, '0') };
}

app.get(
  '/api/student/timetable',
  student((asking) => {
    const { courses } = studentBundle(asking);
    // One slot for each day, so "Mon / Wed 9:00" gives two; a course whose schedule cannot be
    // parsed gives none, yet still appears in courses.
    const slots = courses.flatMap(({ course_id, course }) => {
      const { code, title, faculty, color = '#d4af6e' } = course;
      const { days, time } = parseSchedule(course.schedule);
      return days.map((day) => ({ day, time, course_id, code, title, faculty, color }));
    });
    // The Set keeps one row for each time, however many courses share it.
    return { days: DAYS, times: [...new Set(slots.map(({ time }) => time))].sort(), slots, courses };
  }),
);

// ---- a student's profile

app.get(
  '/api/student/profile',
  student((asking) => {
    const { stats, courses } = studentBundle(asking);
    return { user: publicUser(asking.user), stats, enrollments: courses };
  }),
);

app.put(
  '/api/student/profile',
  student(({ store, user, session, token, body }) => {
    const [name, department, year] = [body.name, body.department, body.year].map(textOf);
    need(name && department && year, 400, 'Name, department, and year are required');
    // The avatar follows the name, so both change together.
    const profile = { name, department, year, avatar: initials(name) };
    Object.assign(user, profile);
    writeStore(store);
    // /api/me answers from the session, so without this step the old name would stay until the
    // next login.
    Object.assign(session, profile);
    saveSessions();
    return { user: publicUser(user), token };
  }),
);

// ---- joining and leaving courses

function enroll(store, user_id, course_id) {
  // Changes the store in memory only. The caller has to write it, and has to rule out an existing
  // enrollment beforehand.
  const id = nextId(store, 'enrollment');
  const enrollment = { id, user_id, course_id, attendance_pct: 85, grade: '—' };
  store.enrollments.push(enrollment);
  return enrollment;
}

/**
 * Unlike enroll, this writes the store itself. The message is the caller's, as a student and an
 * admin read different words for the same 404.
 */
function unenroll(store, userId, courseId, message) {
  const isMeant = isOf(userId, courseId);
  need(store.enrollments.some(isMeant), 404, message);
  store.enrollments = store.enrollments.filter((enrollment) => !isMeant(enrollment));
  writeStore(store);
}

const isPending = ({ status }) => status === 'pending';
/**
 * Gives an empty list if the store has no requests yet. The array is new but the records are the
 * store's own, so settling one of them changes what is written.
 */
const pendingRequests = ({ enrollment_requests = [] }) => enrollment_requests.filter(isPending);

app.get(
  '/api/student/catalog',
  student(({ store, user }) => {
    const mine = store.enrollments.filter(({ user_id }) => user_id === user.id);
    const enrolled_ids = mine.map(({ course_id }) => course_id);
    const pending_requests = pendingRequests(store).filter(({ user_id }) => user_id === user.id);
    const available = store.courses
      .filter(({ id }) => !enrolled_ids.includes(id))
      .map((course) => {
        // Marks a course already asked for, so it stays in the catalogue with its state shown.
        const isAsked = pending_requests.some(({ course_id }) => course_id === course.id);
        return { ...course, request_status: isAsked ? 'pending' : null };
      });
    return { available, enrolled_ids, pending_requests };
  }),
);

app.post(
  '/api/student/enroll',
  student(({ store, user, body }) => {
    // A missing or non-numeric id becomes NaN, which the check for a required course refuses along
    // with 0.
    const courseId = Number(body.course_id);
    const isMeant = isOf(user.id, courseId);
    need(courseId, 400, 'Course required');
    need(hasCourse(store, courseId), 404, 'Course not found');
    need(!store.enrollments.some(isMeant), 400, 'Already enrolled');
    const requests = store.enrollment_requests ?? [];
    if (body.mode === 'instant') {
      const enrollment = enroll(store, user.id, courseId);
      // The pending request for this course has become pointless and is dropped; requests already
      // decided stay as they are.
      store.enrollment_requests = requests.filter((request) => !(isMeant(request) && isPending(request)));
      writeStore(store);
      return { mode: 'instant', enrollment: withCourse(store)(enrollment) };
    }
    need(!pendingRequests(store).some(isMeant), 400, 'Request already pending');
    const id = nextId(store, 'enrollment_request');
    const request = { id, user_id: user.id, course_id: courseId, status: 'pending', created_at: now() };
    // Newest first.
    store.enrollment_requests = [request, ...requests];
    writeStore(store);
    return { mode: 'request', request: withCourse(store)(request) };
  }),
);

app.post(
  '/api/student/drop',
  student(({ store, user, body }) => {
    const courseId = Number(body.course_id);
    need(courseId, 400, 'Course required');
    // Nothing is returned, so the answer is just ok: true.
    unenroll(store, user.id, courseId, 'Not enrolled in this course');
  }),
);

// ---- what an admin sees and publishes

const studentsOf = ({ users }) => users.filter(({ role }) => role === 'student');

app.get(
  '/api/admin/dashboard',
  admin(({ store }) => {
    const { courses, notices, assignments } = store;
    // Through publicUser, so the password hashes stay on the server.
    const students = studentsOf(store).map(publicUser);
    const stats = {
      students: students.length,
      courses: courses.length,
      notices: notices.length,
      assignments: assignments.length,
    };
    return {
      stats,
      students,
      courses,
      notices: notices.slice(0, 20),
      assignments: assignments.map(withCourse(store)),
    };
  }),
);

app.post(
  '/api/admin/notices',
  admin(({ store, session, body }) => {
    const [title, text] = [textOf(body.title), textOf(body.body)];
    need(title && text, 400, 'Title and message required');
    // Only 'students' narrows the audience; any other value, or none, means 'all'.
    const notice = {
      id: nextId(store, 'notice'),
      title,
      body: text,
      audience: body.audience === 'students' ? 'students' : 'all',
      created_at: now(),
      author: session.name,
    };
    // Put at the front because the dashboard takes the first 20 and should show the latest.
    store.notices.unshift(notice);
    writeStore(store);
    return { notice };
  }),
);

app.get(
  '/api/admin/assignments',
  admin(({ store }) => ({
    assignments: store.assignments.map(withCourse(store)).sort(by('due_at')),
    courses: store.courses,
  })),
);

app.post(
  '/api/admin/assignments',
  admin(({ store, body }) => {
    const course_id = Number(body.course_id);
    const [title, due] = [textOf(body.title), textOf(body.due_at)];
    need(course_id && title && due, 400, 'Course, title, and due date are required');
    need(hasCourse(store, course_id), 404, 'Course not found');
    // A bare date gets a time: "2030-05-01" becomes "2030-05-01T17:00:00.000Z". Anything else is
    // stored as given.
    const assignment = {
      id: nextId(store, 'assignment'),
      course_id,
      title,
      due_at: /^\d{4}-\d{2}-\d{2}$/.test(due) ? `${due}T17:00:00.000Z` : due,
      status: STATUSES.includes(body.status) ? body.status : 'pending',
    };
    store.assignments.push(assignment);
    writeStore(store);
    return { assignment: withCourse(store)(assignment) };
  }),
);

// ---- the catalogue

app.get(
  '/api/admin/courses',
  admin(({ store }) => ({ courses: store.courses })),
);

/** The fields of a course as an admin gives them, once they are complete and its code is free. */
function readCourse(store, given, own) {
  const [title, faculty, schedule] = [given.title, given.faculty, given.schedule].map(textOf);
  const code = textOf(given.code).toUpperCase();
  need(code && title && faculty && schedule, 400, 'Code, title, faculty, and schedule are required');
  // When a course is edited it is passed as own and skipped, or keeping its code would count as a
  // clash; for a new course own is undefined and every course is compared.
  const isTaken = store.courses.some((course) => course !== own && course.code.toUpperCase() === code);
  need(!isTaken, 400, 'Course code already exists');
  // Limits credits to 1 to 6: 9 gives 6 and -2 gives 1, while 0 or a text that is no number gives
  // the default 3.
  const credits = Math.min(6, Math.max(1, Number(given.credits) || 3));
  return { code, title, faculty, credits, schedule };
}

const colorOf = (value, otherwise) => {
  return COURSE_COLORS.includes(textOf(value)) ? textOf(value) : otherwise;
};

app.post(
  '/api/admin/courses',
  admin(({ store, body }) => {
    const fields = readCourse(store, body);
    // Without a valid colour the palette goes round: with 9 courses in the store, 9 % 7 = 2 picks
    // the third one.
    const color = colorOf(body.color, COURSE_COLORS[store.courses.length % COURSE_COLORS.length]);
    const course = { id: nextId(store, 'course'), ...fields, color };
    store.courses.push(course);
    writeStore(store);
    return { course };
  }),
);

app.put(
  '/api/admin/courses/:id',
  admin(({ store, params, body }) => {
    const course = store.courses.find(({ id }) => String(id) === params.id);
    need(course, 404, 'Course not found');
    // An empty or missing field keeps its present value, so the body may hold just what changes.
    const given = {
      code: body.code || course.code,
      title: body.title || course.title,
      faculty: body.faculty || course.faculty,
      schedule: body.schedule || course.schedule,
      credits: body.credits ?? course.credits,
    };
    const color = colorOf(body.color || course.color || COURSE_COLORS[0], course.color);
    // readCourse runs before anything is assigned, so a refusal leaves the course as it was.
    Object.assign(course, readCourse(store, given, course), { color });
    writeStore(store);
    return { course };
  }),
);

// ---- students and their requests

app.post(
  '/api/admin/students',
  admin(({ store, body }) => ({ user: publicUser(createStudent(store, body)) })),
);

app.get(
  '/api/admin/students',
  admin(({ store }) => {
    const students = studentsOf(store).map((user) => {
      const mine = store.enrollments.filter(({ user_id }) => user_id === user.id);
      return { ...publicUser(user), enrollments: mine.map(withCourse(store)) };
    });
    const requests = pendingRequests(store).map((request) => {
      // A request can outlast its student, and then gets a placeholder name.
      const user = store.users.find(({ id }) => id === request.user_id);
      return {
        ...withCourse(store)(request),
        student: publicUser(user ?? { name: 'Student', avatar: 'ST' }),
      };
    });
    return { students, requests, courses: store.courses };
  }),
);

/**
 * Changes the request in place, so it stays in the store as a record of the decision, but no
 * longer counts as pending.
 */
const settle = (request, status) => Object.assign(request, { status, resolved_at: now() });

app.post(
  '/api/admin/enroll',
  admin(({ store, body }) => {
    const [userId, courseId] = [Number(body.user_id), Number(body.course_id)];
    const isMeant = isOf(userId, courseId);
    need(userId && courseId, 400, 'Student and course required');
    // Looked up among students only, so the id of an admin answers 404.
    const user = studentsOf(store).find(({ id }) => id === userId);
    const course = store.courses.find(({ id }) => id === courseId);
    need(user && course, 404, 'Student or course not found');
    need(!store.enrollments.some(isMeant), 400, 'Already enrolled');
    const enrollment = enroll(store, userId, courseId);
    // The admin has granted what was asked, so an open request for the same course must not stay
    // in the queue.
    for (const request of pendingRequests(store).filter(isMeant)) settle(request, 'approved');
    writeStore(store);
    return { enrollment: { ...enrollment, course, student: publicUser(user) } };
  }),
);

app.post(
  '/api/admin/unenroll',
  admin(({ store, body }) => {
    const [userId, courseId] = [Number(body.user_id), Number(body.course_id)];
    need(userId && courseId, 400, 'Student and course required');
    unenroll(store, userId, courseId, 'Enrollment not found');
  }),
);

app.post(
  '/api/admin/enrollment-requests/:id/decide',
  admin(({ store, params, body }) => {
    const decision = textOf(body.decision);
    need(['approve', 'reject'].includes(decision), 400, 'Decision must be approve or reject');
    // Only pending requests are searched, so deciding the same one twice answers 404.
    const request = pendingRequests(store).find(({ id }) => String(id) === params.id);
    need(request, 404, 'Pending request not found');
    if (decision === 'reject') {
      settle(request, 'rejected');
      writeStore(store);
      return { request };
    }
    const { user_id, course_id } = request;
    // The student may have been enrolled since asking; the request is then approved without a
    // second enrollment.
    if (!store.enrollments.some(isOf(user_id, course_id))) enroll(store, user_id, course_id);
    settle(request, 'approved');
    writeStore(store);
    return { request, course: store.courses.find(({ id }) => id === course_id) };
  }),
);

/** Whatever hinders an answer the person reads in the page. */
app.use((error, _request, response, _next) =>
  response.status(error.status ?? 500).json({ ok: false, message: error.message }),
);

// The error handler above stands after the routes, as Express hands an error on to later handlers
// only, and it knows them by their four parameters.
listen(() => {
  console.log(`VevozuDarurar → http://localhost:${PORT}/login.html`);
  console.log('Demo: student@vevozudarurar.example / admin@vevozudarurar.example (trial58)');
});
