/*
 * Walks through the campus-connect demo in a browser as an admin, as a student and as both at
 * once. Each test starts the project and gets its pages from enter, which signs in with an offered
 * account, or straight from openPage. The small helpers then click, follow the navigation, fill in
 * fields and wait for text. The steps of a test build on each other: counts such as 4 assignments
 * becoming 5 hold only in the written order.
 */
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { openPage } from './demo-page.ts';
import { startProject } from './demo-project.ts';

/** Signs in with the account that the sign-in page offers for this role. */
async function enter(url: string, role: 'Student' | 'Admin', timezoneId?: string): Promise<Page> {
  const page = await openPage(`${url}/login.html`, { timezoneId });
  // An uncaught error in a script of the page is turned into a thrown one here, rather than
  // passing unnoticed while the texts still appear.
  page.on('pageerror', (error) => expect.unreachable(String(error)));
  await page.getByRole('button', { name: `${role} —` }).click();
  // Waits until the address has changed after signing in, so that callers do not act on the
  // sign-in page while it is being left.
  await page.waitForURL(/v=8$/);
  return page;
}

/**
 * The name has to match in full: otherwise "Submitted" would also find "Mark submitted", and
 * Playwright refuses to click when several buttons match.
 */
const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click();
const go = (page: Page, name: string) => page.locator('.subnav').getByRole('link', { name }).click();
const fill = (page: Page, label: string, text: string) => page.getByLabel(label, { exact: true }).fill(text);
/**
 * Takes the first match, as a text may stand in several places. It returns at once if the text is
 * already there, so it proves a change only for words that were not on the page before.
 */
const says = (page: Page, text: string) => page.getByText(text).first().waitFor();

test('a new course goes from the admin to the student, to a request, to an approval and into the week', async () => {
  const project = await startProject('campus-connect');
  const [admin, student] = [await enter(project.url, 'Admin'), await enter(project.url, 'Student')];
  // The title carries markup that would run a script if it were put into the page as HTML. It has
  // to come back letter by letter in the catalog and in the timetable.
  const title = 'Robots <img src=x onerror=alert(1)>';

  await go(admin, 'Courses');
  await press(admin, 'Save course');
  await says(admin, 'Fill code, title, faculty, and schedule');
  await fill(admin, 'Code', 'cs350');
  // Typed in small letters and expected as CS350 from here on.
  await fill(admin, 'Title', title);
  await fill(admin, 'Faculty', 'Dr. Roy');
  await fill(admin, 'Schedule', 'Mon / Thu 11:30');
  await press(admin, 'Save course');
  await says(admin, `CS350 · ${title}`);

  await go(student, 'Enroll');
  // The student's page reads the list after the admin has saved, so the one course on offer is the
  // new one.
  await says(student, '1 course(s) available to join');
  await press(student, 'Request enroll');
  await says(student, 'Request pending');
  expect(await student.getByRole('button', { name: 'Request enroll' }).isDisabled()).toBe(true);

  await go(admin, 'Students');
  await says(admin, 'Meera Nair → CS350');
  await press(admin, 'Approve');
  await says(admin, 'No pending requests — students can request from Enroll.');

  await go(student, 'Timetable');
  const row = student.getByRole('row', { name: '11:30' });
  await row.waitFor();
  const cells = await row.getByRole('cell').allInnerTexts();
  // The row has five cells, one for each weekday. "Mon / Thu 11:30" therefore fills the first and
  // the fourth, and the others stay empty. Runs of white space are made one blank first, because
  // innerText puts line breaks between code and title.
  expect(cells.map((cell) => cell.replace(/\s+/g, ' ').trim())).toEqual([
    `CS350 ${title}`,
    '',
    '',
    `CS350 ${title}`,
    '',
  ]);
});

test('each page of the admin does what its buttons say', async () => {
  const { url } = await startProject('campus-connect');
  // Tokyo is nine hours ahead of UTC, so midnight of March 5 there is still March 4 in UTC. The
  // due date entered below has to read "Mar 5" all the same.
  const admin = await enter(url, 'Admin', 'Asia/Tokyo');
  await says(admin, 'Registered demo accounts');

  await go(admin, 'Courses');
  await admin.getByRole('button', { name: 'Edit' }).first().click();
  await says(admin, 'Editing CS301 — save to update the catalog.');
  await fill(admin, 'Title', 'Data Structures II');
  await press(admin, 'Color #f472b6');
  await press(admin, 'Update course');
  await says(admin, 'CS301 · Data Structures II');
  // The button is called "Save course" again and the form is empty after the update, so a second
  // press is refused instead of adding the course once more.
  await press(admin, 'Save course');
  await says(admin, 'Fill code, title, faculty, and schedule');

  await go(admin, 'Assignments');
  await says(admin, '4 assignment(s)');
  await press(admin, 'Create assignment');
  await says(admin, 'Pick a course, title, and due date');
  await admin.getByLabel('Course').selectOption('CS340 — Web Engineering');
  await fill(admin, 'Title', 'Routing essay');
  await fill(admin, 'Due date', '2027-03-05');
  await press(admin, 'Create assignment');
  await says(admin, '5 assignment(s)');
  await says(admin, 'CS340 · Due Mar 5');
  // An option can be chosen by its label, but inputValue gives its value, hence "2" and not the
  // name of the course.
  expect(await admin.getByLabel('Course').inputValue()).toBe('2');

  await go(admin, 'Notices');
  await fill(admin, 'Title', 'Sports day');
  await press(admin, 'Publish notice');
  await says(admin, 'Title and message required');
  await fill(admin, 'Message', 'Bring your shoes.');
  await admin.getByLabel('Audience').selectOption('students');
  await press(admin, 'Publish notice');
  await says(admin, '4 recent');
  expect(await admin.getByLabel('Audience').inputValue()).toBe('all');

  await go(admin, 'Students');
  await fill(admin, 'Full name', 'Kavya Pillai');
  await fill(admin, 'Email', 'kavya@vevozudarurar.example');
  await press(admin, 'Create student');
  await says(admin, 'Password must be at least 4 characters');
  // Only the password is filled in again. The name and the email must have outlived the refusal,
  // or the student could not be created. Four characters are just enough.
  await fill(admin, 'Password', 'four');
  await press(admin, 'Create student');
  await says(admin, '3 student(s)');
  await admin.locator('#student').selectOption('Kavya Pillai · kavya@vevozudarurar.example');
  await press(admin, 'Enroll student');
  const kavya = admin.locator('.roster > li', { hasText: 'Kavya Pillai' });
  // Remove only opens a question. After Cancel the course must still be there, or the second
  // Remove would find no button to click.
  await kavya.getByRole('button', { name: 'Remove' }).click();
  await press(admin, 'Cancel');
  await kavya.getByRole('button', { name: 'Remove' }).click();
  // Looked up within the dialog, because the list behind it has buttons of the same name.
  await admin.getByRole('dialog').getByRole('button', { name: 'Remove' }).click();
  await kavya.getByText('No courses enrolled').waitFor();
  // An admin who opens the page of a student is led back to their own.
  await admin.goto(`${url}/student.html`);
  await admin.waitForURL(/admin\.html$/);
});

test('each page of a student does what its buttons say, from the registration on', async () => {
  const { url } = await startProject('campus-connect');
  const student = await openPage(`${url}/register.html`);
  await fill(student, 'Full name', 'Kavya Pillai');
  await fill(student, 'Email', 'kavya@vevozudarurar.example');
  await fill(student, 'Password', 'abc');
  // Enter in the password field sends the form, so the check has to work without a click on the
  // button. "abc" is one character short.
  await student.keyboard.press('Enter');
  await says(student, 'Password must be at least 4 characters');
  await fill(student, 'Password', 'four');
  await press(student, 'Create account & continue');
  await says(student, 'Welcome back, Kavya — explore your semester.');
  await says(student, 'No courses enrolled.');

  await go(student, 'Timetable');
  await says(student, 'No scheduled classes yet.');
  await go(student, 'Enroll');
  await student.getByRole('button', { name: 'Join now' }).first().click();
  await says(student, '3 course(s) available to join');

  await go(student, 'Assignments');
  await press(student, 'Due soon');
  await says(student, '1 item(s) · pending');
  // Once submitted, the only pending item leaves this filter, which is then empty, and turns up
  // under "Submitted" with a link to its course.
  await press(student, 'Mark submitted');
  await says(student, 'Nothing in this filter.');
  await press(student, 'Submitted');
  await student.getByRole('link', { name: 'Open course' }).click();
  await says(student, 'CS301 · Data Structures');
  await press(student, 'Drop course');
  await student.getByRole('dialog').getByRole('button', { name: 'Drop course' }).click();
  await student.waitForURL(/courses\.html$/);
  // The course was dropped just before, so its address, opened directly, must no longer show it to
  // this student.
  await student.goto(`${url}/course.html?id=1`);
  await says(student, 'Course not found');

  await go(student, 'Notices');
  await says(student, '3 announcement(s)');
  await go(student, 'Profile');
  await expect.poll(() => student.getByLabel('Full name').inputValue()).toBe('Kavya Pillai');
  // A single blank counts as empty, so the profile is refused until a real year is given.
  await fill(student, 'Year', ' ');
  await press(student, 'Save profile');
  await says(student, 'Fill name, department, and year');
  await fill(student, 'Year', '2nd Year');
  await press(student, 'Save profile');
  await says(student, 'Computer Science · 2nd Year');
});

test('the portal works without its cookie, which no page in a frame of another site has', async () => {
  const { url } = await startProject('campus-connect');
  const page = await enter(url, 'Student');
  // The cookie goes after signing in, so the next page and the dropping of a course have to work
  // by other means. Signing out must end those too: the last lines check that the courses then
  // lead back to the sign-in page.
  await page.context().clearCookies();
  await go(page, 'Courses');
  await page.getByRole('button', { name: 'Drop' }).first().click();
  await press(page, 'Drop course');
  await says(page, '3 courses · avg attendance 86%');
  await press(page, 'Sign out');
  await says(page, 'Welcome back');
  await page.goto(`${url}/courses.html`);
  await page.waitForURL(/login\.html\?v=7$/);
});

test('where a frame can keep nothing, the sign-in page offers a tab of its own', async () => {
  const { url } = await startProject('campus-connect');
  // A style sheet serves as the outer page, since it has the right address but runs no script of
  // the portal. Its body is then replaced by the frame.
  const outside = await openPage(`${url}/css/app.css`);
  await outside.evaluate((address) => {
    // Without allow-same-origin the frame gets an origin of its own that matches no other, so
    // cookies and storage are closed to it. allow-popups is what lets its link open a tab.
    document.body.innerHTML = `<iframe sandbox="allow-scripts allow-popups" src="${address}"></iframe>`;
  }, `${url}/login.html`);
  const frame = outside.frameLocator('iframe');
  const opening = outside.waitForEvent('popup');
  await frame.getByRole('link', { name: 'Open VevozuDarurar' }).click();
  expect(await frame.locator('#loginForm').isVisible()).toBe(false);
  expect((await opening).url()).toBe(`${url}/login.html`);
});

test('the scripts for pages of one’s own do the same over CampusAPI', async () => {
  const { url } = await startProject('campus-connect');
  const page = await openPage(`${url}/css/app.css`);
  // The form that "Publish" sends further down. It is put into every page that is rerouted, as all
  // of them go through the same replacement.
  const FORM = `<form id="noticeForm"><input name="title" value="Sports day"><input name="body" value="Come!">
    <select name="audience"><option>all</option></select><button>Publish</button></form>`;
  // The server still answers, and its status and headers are kept. Only the inline scripts, from
  // the first tag to the last closing one, give way to api.js and the script named after the page:
  // student.html gets student.js.
  await page.route(/\/(login|student|admin)\.html/, async (route) => {
    const name = /(\w+)\.html/.exec(route.request().url())![1];
    const scripts = `${FORM}<script src="/js/api.js"></script><script src="/js/${name}.js"></script>`;
    const response = await route.fetch();
    const body = (await response.text()).replace(/<script>[\s\S]*<\/script>/, () => scripts);
    await route.fulfill({ response, body });
  });
  await page.goto(`${url}/student.html`);
  // Nobody is signed in yet, so the student's page has to lead to the sign-in page. At the end the
  // reverse holds: a signed-in admin who opens the sign-in page is led to admin.html.
  await page.waitForURL(/login\.html$/);
  await page.getByRole('button', { name: 'Student —' }).click();
  await says(page, 'Welcome back, Meera — here is your semester at a glance.');
  await page.getByRole('button', { name: 'Mark submitted' }).first().click();
  await says(page, 'Assignment marked as submitted');
  await press(page, 'Sign out');
  await page.getByRole('button', { name: 'Admin —' }).click();
  await says(page, 'CS301 · Data Structures');
  await press(page, 'Publish');
  await says(page, 'Notice published');
  await page.goto(`${url}/login.html`);
  await page.waitForURL(/admin\.html$/);
});
