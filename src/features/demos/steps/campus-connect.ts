/*
 * Tells the college portal demo as four steps in order: data, server, pages, start. The first
 * three name the files they are about and open some of them; the last names none and only runs
 * `setup`. It comes last because the server it starts is what the earlier steps present.
 */
import type { DemoStep } from './step.ts';

/**
 * The replies are fixed text. Port 3852, `data/campus.json` and the accounts are not read from the
 * running project, so a change there has to be repeated here. In the third step
 * `public/login.html` is listed last and ends up in front.
 */
export const steps: readonly DemoStep[] = [
  {
    prompt:
      'Initialise VevozuDarurar, a full-stack college portal, with a schema and seed data for students, courses, notices and assignments.',
    reply:
      'Created `package.json`, the campus store in JSON, a schema for reference and a seed script with the accounts **student@vevozudarurar.example** and **admin@vevozudarurar.example**.',
    files: ['package.json', '.env.example', '.gitignore', 'README.md', 'database/', 'data/'],
    opens: ['package.json', 'database/seed.js'],
  },
  {
    prompt:
      'Add an Express API with sign-in sessions, student dashboard data, assignment submission and notices that admins publish.',
    reply:
      'Added `server.js` with `/api/login`, `/api/student/dashboard`, `/api/admin/dashboard`, notice publishing and a role check on every route.',
    files: ['server.js'],
    opens: ['server.js'],
  },
  {
    prompt:
      'Design a professional VevozuDarurar interface: an animated sign-in page, the student portal and the admin console in an academic gold theme.',
    reply:
      'Built the full portal: the student pages with enrolment and a profile, and an admin console for courses, assignments, students and notices.',
    files: ['public/'],
    opens: ['public/css/app.css', 'public/student.html', 'public/login.html'],
  },
  {
    prompt: 'Install the dependencies, seed the campus database and start VevozuDarurar for Live Preview.',
    reply:
      'Ran `npm install`, seeded `data/campus.json` and started the server on port 3852. Click **Open Live Preview** — try student@vevozudarurar.example or admin@vevozudarurar.example (password `trial58`).',
    runs: ['setup'],
  },
];
