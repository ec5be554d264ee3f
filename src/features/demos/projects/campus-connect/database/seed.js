/**
 * Fills the campus store with sample data and prints the logins to try. `campus` builds the whole
 * store in memory, with small helpers that turn positional values into records, and one call to
 * `writeStore` saves it. Records refer to each other by id, so users and courses must agree with
 * the enrollments and assignments that name them. Dates are set relative to the moment of the run.
 */
const { hashPassword, writeStore } = require('./db');

/**
 * Shared by all the sample users. The store gets only its hash, while the last line prints it for
 * whoever tries the demo.
 */
const PASSWORD = 'trial58';
const HOUR = 60 * 60 * 1000;
const DAY = 24 * HOUR;

/** A campus in the middle of its semester: who is there, what they study and what is due. */
function campus() {
  // Takes an offset in ms, negative for the past: `at(-DAY)` is this time yesterday, `at(3 * DAY)`
  // three days ahead. A new seed therefore looks current again.
  const at = (fromNow) => new Date(Date.now() + fromNow).toISOString();
  const user = (id, email, role, name, avatar, department, year) => {
    return { id, email, password: hashPassword(PASSWORD), role, name, department, year, avatar };
  };
  const course = (id, code, title, faculty, credits, schedule, color) => {
    return { id, code, title, faculty, credits, schedule, color };
  };
  // The user comes before the course: `enrollment(5, 3, 1, 81, 'B')` puts user 3 into course 1,
  // CS301, with 81 % attendance.
  const enrollment = (id, user_id, course_id, attendance_pct, grade) => {
    return { id, user_id, course_id, attendance_pct, grade };
  };
  const notice = (id, title, body, audience, created_at) => {
    return { id, title, body, audience, created_at, author: 'Anita Rao' };
  };
  // The status is given by hand and not worked out from `due_at`, so the two must be kept in step:
  // the worksheet due at `at(-DAY)` is marked `overdue`.
  const assignment = (id, course_id, title, due_at, status) => ({ id, course_id, title, due_at, status });

  return {
    users: [
      user(1, 'student@vevozudarurar.example', 'student', 'Meera Nair', 'MN', 'Computer Science', '3rd Year'),
      user(2, 'admin@vevozudarurar.example', 'admin', 'Anita Rao', 'AR', 'Administration', 'Staff'),
      user(3, 'arjun@vevozudarurar.example', 'student', 'Arjun Das', 'AD', 'Computer Science', '2nd Year'),
    ],
    courses: [
      course(1, 'CS301', 'Data Structures', 'Dr. Banerjee', 4, 'Mon / Wed 10:00', '#3b82f6'),
      course(2, 'CS340', 'Web Engineering', 'Prof. Kulkarni', 3, 'Tue / Thu 14:00', '#14b8a6'),
      course(3, 'MA210', 'Linear Algebra', 'Dr. Fernandes', 3, 'Fri 09:00', '#f59e0b'),
      course(4, 'HS120', 'Communication Skills', 'Ms. Thomas', 2, 'Wed 16:00', '#0ea5e9'),
    ],
    enrollments: [
      enrollment(1, 1, 1, 92, 'A'),
      enrollment(2, 1, 2, 88, 'A-'),
      enrollment(3, 1, 3, 76, 'B+'),
      enrollment(4, 1, 4, 95, 'A'),
      enrollment(5, 3, 1, 81, 'B'),
      enrollment(6, 3, 2, 70, 'B-'),
    ],
    notices: [
      notice(
        1,
        'Mid-semester exams start April 12',
        'The exam timetable is on the portal. Bring your ID card to every paper.',
        'all',
        at(-HOUR),
      ),
      notice(
        2,
        'Hackathon registrations open',
        'Join the VevozuDarurar DevFest in a team of two to four. Register by Friday.',
        'students',
        at(-2 * HOUR),
      ),
      notice(
        3,
        'Library extended hours',
        'The reading hall stays open until 10 PM during exam week.',
        'all',
        at(-DAY),
      ),
    ],
    assignments: [
      assignment(1, 1, 'Binary tree lab report', at(3 * DAY), 'pending'),
      assignment(2, 2, 'Responsive portfolio page', at(5 * DAY), 'pending'),
      assignment(3, 3, 'Eigenvalues worksheet', at(-DAY), 'overdue'),
      assignment(4, 2, 'API design quiz', at(10 * DAY), 'upcoming'),
    ],
    nextId: { user: 4, course: 5, enrollment: 7, notice: 4, assignment: 5 },
  };
}

/**
 * Taken by position, so the student and the admin have to stay the first two users, or the printed
 * logins would be the wrong ones.
 */
const [student, admin] = writeStore(campus()).users;
console.log(`Seeded VevozuDarurar — ${student.email} / ${admin.email} (${PASSWORD})`);
