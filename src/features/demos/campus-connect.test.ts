/*
 * Runs the campus portal as a real project and checks it from outside, through its HTTP routes and
 * the JSON file it keeps its data in. Each test starts a project of its own, signs in as a seeded
 * student or admin, and sends requests through the function that `signIn` or `asking` returns. The
 * steps inside a test build on each other, since enrolments, requests and ids carry over from one
 * call to the next. Many expected numbers, such as ids and counts, come from the seeded data and
 * change with it.
 */
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startProject } from '../../../test/demo-project.ts';
import { gitAt } from '../../../test/git.ts';

type Project = Awaited<ReturnType<typeof startProject>>;

/**
 * Both accounts come from the seed and share the password that `signIn` takes by default; the last
 * test checks that the seed's message names them.
 */
const STUDENT = 'student@vevozudarurar.example';
const ADMIN = 'admin@vevozudarurar.example';

/** Asks as somebody: `GET /api/…`, with what they send. */
function asking(project: Project, headers: Record<string, string> = {}) {
  // The route is split at its space into method and path, so a path must not contain one itself.
  // Without a body none is sent, as `fetch` refuses one on a GET.
  return async (route: string, body?: unknown) => {
    const [method, path] = route.split(' ') as [string, string];
    const response = await fetch(project.url + path, {
      method,
      headers: { 'Content-Type': 'application/json', ...headers },
      ...(body === undefined ? {} : { body: JSON.stringify(body) }),
    });
    // The status is put beside the fields of the answer so that one `toEqual` checks both. A field
    // called `status` in the answer would replace it, and an answer that is not JSON makes the
    // call fail.
    return { status: response.status, ...(await response.json()) };
  };
}

/**
 * Only the token is kept from the answer. To check a refused login, call `project.post` directly
 * and look at its message.
 */
async function signIn(project: Project, email: string, password = 'trial58') {
  const { token } = await project.post('/api/login', { email, password });
  return asking(project, { Authorization: `Bearer ${token}` });
}

/**
 * Reads the file anew on each call, so it shows what the server has written up to then.
 */
const storeOf = (project: Project) => JSON.parse(project.readFile('data/campus.json'));

test('each route is for its role alone, and no route gives a password away', async () => {
  const project = await startProject('campus-connect');
  // The student's address is sent in capitals with spaces around it, so signing in must trim it
  // and ignore case.
  const [nobody, student, admin] = [
    asking(project),
    await signIn(project, ` ${STUDENT.toUpperCase()} `),
    await signIn(project, ADMIN),
  ];
  const source = project.readFile('server.js');
  // The routes are read from the server's own source, so a new one is covered without being listed
  // here. An `:id` becomes 1, giving for example `GET /api/student/courses/1`. A route written
  // with another method or in double quotes would not be found.
  const routes = [...source.matchAll(/app\.(get|post|put)\(\s*'(\/api\/(?:student|admin)\/[^']+)'/g)].map(
    ([, method, path]) => `${method!.toUpperCase()} ${path!.replace(':id', '1')}`,
  );
  // Keeps the loop from passing on an empty or shortened list; adding or removing a route means
  // changing this number.
  expect(routes.length).toBe(24);
  for (const route of routes) {
    // The stranger is signed in, but with the other role: that must give 403, while nobody at all
    // gives 401. No body is sent, so the role has to be checked before the input.
    const [stranger, message] = route.includes('/admin/')
      ? [student, 'Admins only']
      : [admin, 'Students only'];
    expect(await nobody(route), route).toEqual({ status: 401, ok: false, message: 'Not signed in' });
    expect(await stranger(route), route).toEqual({ status: 403, ok: false, message });
  }
  // Now each GET route is asked by the role it belongs to, and the answers are searched as one
  // text, at whatever depth a password might sit.
  const everything = await Promise.all(
    routes
      .filter((route) => route.startsWith('GET'))
      .map((route) => (route.includes('/admin/') ? admin : student)(route)),
  );
  expect(JSON.stringify([everything, await student('GET /api/me')])).not.toMatch(/password|scrypt/);
  expect(project.readFile('data/campus.json')).not.toContain('trial58');
});

test('a session lasts through a restart and a new seed, and ends with its person', async () => {
  const project = await startProject('campus-connect');
  const response = await fetch(`${project.url}/api/login`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json' },
    body: JSON.stringify({ email: STUDENT, password: 'trial58' }),
  });
  // Only the `name=value` pair before the first semicolon goes back to the server; the rest are
  // attributes meant for a browser.
  const Cookie = response.headers.get('set-cookie')!.split(';')[0]!;
  // An unknown bearer token goes along with the cookie, so the cookie must still count when the
  // token does not.
  const viaCookie = asking(project, { Cookie, Authorization: 'Bearer nothing-known' });
  await project.stop();
  await project.start();
  expect((await viaCookie('GET /api/me')).user).toMatchObject({ userId: 1, role: 'student' });

  const store = storeOf(project);
  // The file is changed under the running server. The session must not pass to whoever now stands
  // in the first place, so the same cookie is refused.
  store.users[0].email = 'somebody-else@vevozudarurar.example';
  writeFileSync(join(project.folder, 'data/campus.json'), JSON.stringify(store));
  const refused = { status: 401, ok: false, message: 'Not signed in' };
  expect(await viaCookie('GET /api/student/profile')).toEqual(refused);

  const admin = await signIn(project, ADMIN);
  expect(await admin('POST /api/logout')).toEqual({ status: 200, ok: true });
  expect(await admin('GET /api/me')).toEqual(refused);
});

test('a slip in the data is told in the page, and costs nothing once it is mended', async () => {
  const project = await startProject('campus-connect');
  const file = join(project.folder, 'data/campus.json');
  const text = readFileSync(file, 'utf8');
  // Takes the quotes off the first `"users"`, which leaves a key that JSON does not allow.
  const slip = text.replace('"users"', 'users');
  // Hides the outer `signIn` on purpose of the test: here the whole answer is needed, with its
  // message.
  const signIn = () =>
    project.post('/api/login', { email: 'student@vevozudarurar.example', password: 'trial58' });
  writeFileSync(file, slip);
  expect(await signIn()).toMatchObject({
    message: expect.stringMatching(/^data\/campus.json is no valid JSON/),
  });
  // The broken file must stay as it was, to the letter, so that the slip can be mended by hand.
  expect(readFileSync(file, 'utf8')).toBe(slip);
  writeFileSync(file, text);
  expect(await signIn()).toMatchObject({ ok: true });
});

test('a commit of all files signs nobody else in', async () => {
  const project = await startProject('campus-connect');
  // Signing in first creates a session, so that there is something which `git add --all` could
  // pick up. Only the two files listed below may be tracked in `data`.
  await project.post('/api/login', { email: 'student@vevozudarurar.example', password: 'trial58' });
  const git = gitAt(project.folder);
  git('init', '--quiet');
  git('add', '--all');
  expect(git('ls-files', 'data')).toBe('data/.gitkeep\ndata/campus.json\n');
});

test('no account is made of an address, a password or a name that will not do', async () => {
  const project = await startProject('campus-connect');
  const admin = await signIn(project, ADMIN);
  // Each case passes the checks before the one it fails: the first also lacks a name, yet the
  // address is reported. `four` has exactly the four characters required, `abc` one too few.
  const cases = [
    [{ email: 'nobody', password: 'four' }, 'Valid email is required'],
    [{ email: 'a@b.example', password: 'abc', name: 'A' }, 'Password must be at least 4 characters'],
    [{ email: 'a@b.example', password: 'four' }, 'Full name is required'],
    [
      { email: STUDENT.toUpperCase(), password: 'four', name: 'A' },
      'An account with this email already exists',
    ],
  ] as const;
  for (const [body, message] of cases) {
    const refused = { status: 400, ok: false, message };
    // Both ways to an account, registering and being added by an admin, must refuse with the same
    // words.
    expect(await project.post('/api/register', body)).toEqual(refused);
    expect(await admin('POST /api/admin/students', body)).toEqual(refused);
  }
  expect(storeOf(project).users).toHaveLength(3);
});

test('a new student is signed in at once, and finds a semester to fill', async () => {
  const project = await startProject('campus-connect');
  const { token, user } = await project.post('/api/register', {
    email: 'Kavya@b.example',
    password: 'four',
    name: ' kavya  pillai devi ',
  });
  // The address is put in lower case and the name trimmed, but the double space inside it stays.
  // The avatar takes the first letters of the first two words only. The id is 5 although the seed
  // has three users, so it is not their count plus one.
  expect(user).toEqual({
    id: 5,
    email: 'kavya@b.example',
    role: 'student',
    name: 'kavya  pillai devi',
    department: 'Computer Science',
    year: '1st Year',
    avatar: 'KP',
  });
  const student = asking(project, { Authorization: `Bearer ${token}` });
  // With no courses there is nothing to divide by, and the average must be 0.
  expect((await student('GET /api/student/dashboard')).stats).toMatchObject({ courses: 0, avgAttendance: 0 });
  const wrong = { status: 401, ok: false, message: 'Invalid email or password' };
  // A wrong password and an unknown address get the same answer, so it does not tell which
  // addresses have an account.
  expect(await project.post('/api/login', { email: 'kavya@b.example', password: 'five' })).toEqual(wrong);
  expect(await project.post('/api/login', { email: 'nobody@b.example' })).toEqual(wrong);
  // The department is missing here, and the stored one does not fill in for it: this route wants
  // all three fields.
  const { message } = await student('PUT /api/student/profile', { name: 'Kavya', year: '2nd Year' });
  expect(message).toBe('Name, department, and year are required');
  await student('PUT /api/student/profile', { name: 'Kavya', department: 'Physics', year: '2nd Year' });
  expect((await student('GET /api/me')).user).toMatchObject({ avatar: 'K', department: 'Physics' });
});

test('a student sees the own courses, what is due in them and the week that they make', async () => {
  const project = await startProject('campus-connect');
  const [meera, arjun] = [
    await signIn(project, STUDENT),
    await signIn(project, 'arjun@vevozudarurar.example'),
  ];
  const { stats, assignments } = await meera('GET /api/student/dashboard');
  expect(stats).toEqual({ courses: 4, avgAttendance: 88, pendingAssignments: 3, notices: 3 });
  // The order is checked too, and it is not that of the ids. Four are listed while three count as
  // pending, so the list is not limited to those.
  expect(assignments.map(({ id }: { id: number }) => id)).toEqual([3, 1, 2, 4]);
  expect((await arjun('GET /api/student/dashboard')).stats).toMatchObject({ courses: 2, avgAttendance: 76 });

  const { times, slots } = await meera('GET /api/student/timetable');
  expect(times).toEqual(['09:00', '10:00', '14:00', '16:00']);
  // Slots come course by course, not day by day: both days of CS301 stand before Tuesday.
  expect(slots.map(({ day, code }: Record<string, string>) => `${day} ${code}`)).toEqual([
    'Mon CS301',
    'Wed CS301',
    'Tue CS340',
    'Thu CS340',
    'Fri MA210',
    'Wed HS120',
  ]);

  // One student submits and the other's list is read, so the status is expected to belong to the
  // assignment, not to a single student.
  await arjun('POST /api/student/assignments/1/submit');
  expect((await meera('GET /api/student/assignments?status=submitted')).assignments).toMatchObject([
    { id: 1 },
  ]);
  expect((await arjun('POST /api/student/assignments/3/submit')).message).toBe('Not enrolled in this course');
  // A course the student is not in is answered as if it did not exist.
  expect((await arjun('GET /api/student/courses/3')).message).toBe('Course not found');
});

test('a schedule gives a place in the week for each of its days, or none', async () => {
  const project = await startProject('campus-connect');
  const [student, admin] = [await signIn(project, STUDENT), await signIn(project, ADMIN)];
  // The hour is padded, so 9:05 becomes 09:05. A schedule lacking either a day or a time gives no
  // slot, but the course is still made.
  const cases = {
    'Mon/Wed  9:05': ['Mon 09:05', 'Wed 09:05'],
    'Sat 10:00': ['Sat 10:00'],
    'on Mondays': [],
    '10:00': [],
  };
  for (const [schedule, expected] of Object.entries(cases)) {
    // The schedule doubles as the code, which gives each case a code of its own; a repeated one
    // would be refused.
    const given = { code: schedule, title: 'X', faculty: 'Y', schedule };
    const { course } = await admin('POST /api/admin/courses', given);
    // The instant mode skips the admin's decision, so the course is in the timetable by the next
    // request.
    await student('POST /api/student/enroll', { course_id: course.id, mode: 'instant' });
    const { slots } = await student('GET /api/student/timetable');
    const own = slots.filter(({ course_id }: { course_id: number }) => course_id === course.id);
    expect(own.map(({ day, time }: Record<string, string>) => `${day} ${time}`)).toEqual(expected);
  }
});

test('a course keeps to its rules when it is added and edited', async () => {
  const project = await startProject('campus-connect');
  const admin = await signIn(project, ADMIN);
  const given = { code: ' cs350 ', title: 'Mobile Apps', faculty: 'Dr. Roy', schedule: 'Mon 11:00' };
  const added = await admin('POST /api/admin/courses', { ...given, credits: 9, color: 'red' });
  // Nine credits are brought down to 6 and `red` gives way to a default colour. The overrides must
  // follow `...given`, or its untrimmed code would win.
  expect(added.course).toEqual({ ...given, id: 6, code: 'CS350', credits: 6, color: '#d4af6e' });
  expect((await admin('POST /api/admin/courses', given)).message).toBe('Course code already exists');
  const edit = (body: unknown) => admin('PUT /api/admin/courses/6', body);
  // An edit may send just some fields, and the code stays. Zero credits become 3, not the lowest
  // number allowed.
  expect((await edit({ credits: 0, color: '#f472b6' })).course).toMatchObject({
    code: 'CS350',
    credits: 3,
    color: '#f472b6',
  });
  expect((await edit({ code: 'cs301' })).message).toBe('Course code already exists');
  // A title left out is kept, but one of spaces is an error.
  expect((await edit({ title: '  ' })).message).toBe('Code, title, faculty, and schedule are required');
  // `06` must not be taken for course 6.
  expect((await admin('PUT /api/admin/courses/06', given)).message).toBe('Course not found');
});

test('what an admin publishes has a date, a state and an audience that the portal knows', async () => {
  const project = await startProject('campus-connect');
  const admin = await signIn(project, ADMIN);
  const create = (body: object) =>
    admin('POST /api/admin/assignments', { course_id: 1, title: 'T', ...body });
  // A date alone is given the time 17:00 UTC, and an unknown status becomes `pending`. A due date
  // that has a time, as in the next case, stays as written.
  expect((await create({ due_at: '2027-01-05', status: 'lost' })).assignment).toMatchObject({
    id: 6,
    due_at: '2027-01-05T17:00:00.000Z',
    status: 'pending',
    course: { code: 'CS301' },
  });
  expect((await create({ due_at: '2027-01-05T08:00', status: 'upcoming' })).assignment).toMatchObject({
    due_at: '2027-01-05T08:00',
    status: 'upcoming',
  });
  expect((await create({})).message).toBe('Course, title, and due date are required');
  const { notice } = await admin('POST /api/admin/notices', { title: 'A', body: 'B', audience: 'admins' });
  // An unknown audience falls back to `all`, and the author is the name of the admin who is signed
  // in.
  expect(notice).toMatchObject({ id: 5, audience: 'all', author: 'Anita Rao' });
  expect((await admin('GET /api/admin/dashboard')).notices[0]).toEqual(notice);
});

test('each way into a course settles the request for it in its own way', async () => {
  const project = await startProject('campus-connect');
  const [meera, admin] = [await signIn(project, STUDENT), await signIn(project, ADMIN)];
  const seat = { user_id: 1, course_id: 4 };
  const ask = () => meera('POST /api/student/enroll', { course_id: 4 });
  const leave = () => meera('POST /api/student/drop', { course_id: 4 });
  // Read from the stored file, so settled requests are seen as well, in the order they were made.
  const requests = () => storeOf(project).enrollment_requests.map(({ status }: { status: string }) => status);
  const decide = (id: number, decision: string) =>
    admin(`POST /api/admin/enrollment-requests/${id}/decide`, { decision });

  expect((await ask()).message).toBe('Already enrolled');
  // The seed already has the student in course 4, so a seat must be given up before it can be
  // asked for.
  await leave();
  expect((await leave()).message).toBe('Not enrolled in this course');
  expect((await ask()).request).toMatchObject({ id: 1, status: 'pending', course: { code: 'HS120' } });
  expect((await ask()).message).toBe('Request already pending');
  expect((await meera('GET /api/student/catalog')).available).toMatchObject([
    { id: 4, request_status: 'pending' },
  ]);
  expect(
    (await meera('POST /api/student/enroll', { course_id: 4, mode: 'instant' })).enrollment,
  ).toMatchObject({ ...seat, attendance_pct: 85, grade: '—' });
  // Joining instantly removes the pending request altogether, whereas enrolment by an admin,
  // below, keeps it as approved.
  expect(requests()).toEqual([]);

  await leave();
  await ask();
  await admin('POST /api/admin/enroll', seat);
  expect(requests()).toEqual(['approved']);

  await admin('POST /api/admin/unenroll', seat);
  await ask();
  // A decision that is not known leaves the request pending, which is why request 3 can still be
  // rejected next. Its id counts the removed first request too.
  expect((await decide(3, 'perhaps')).message).toBe('Decision must be approve or reject');
  expect((await decide(3, 'reject')).request.status).toBe('rejected');
  expect((await decide(3, 'approve')).message).toBe('Pending request not found');
  // A rejection does not bar the student: asking again makes a new request, with id 4.
  await ask();
  expect((await decide(4, 'approve')).course.code).toBe('HS120');
  expect(requests()).toEqual(['approved', 'rejected', 'approved']);
  expect((await admin('GET /api/admin/students')).requests).toEqual([]);
  expect((await meera('GET /api/student/courses')).courses).toHaveLength(4);
});

test('a second seed gives the same campus again', async () => {
  const [first, second] = [await startProject('campus-connect'), await startProject('campus-connect')];
  // Passwords and times are blanked before comparing. Keys ending in `_at` include `due_at`, so
  // due dates are not compared either. As the stores are compared as text, the order of keys and
  // entries counts.
  const timeless = (project: Project) =>
    JSON.stringify(storeOf(project), (key, value) => (/password|_at$|updatedAt/.test(key) ? null : value));
  expect(timeless(first)).toBe(timeless(second));
  expect(first.seeded).toBe(`Seeded VevozuDarurar — ${STUDENT} / ${ADMIN} (trial58)\n`);
});
