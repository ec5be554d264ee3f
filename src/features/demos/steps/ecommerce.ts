/*
 * Tells the shop demo as six steps, from the data and the server over sign-in, seller and buyer
 * pages to the start. Unlike a demo that presents its pages at once, it deals `public/` out over
 * three steps by path beginnings. Only the last step runs something, after the others have
 * presented what it starts.
 */
import type { DemoStep } from './step.ts';

/**
 * The beginnings under `public/` must not overlap, or a file would be named twice:
 * `public/js/seller` takes in `public/js/seller-add.js`, while `public/seller` takes in
 * `public/seller.html` but nothing under `public/js/`. A new page whose path starts with none of
 * them is named in no step, so it needs an entry of its own here.
 */
export const steps: readonly DemoStep[] = [
  {
    prompt:
      'Initialize a full-stack e-commerce project with database schema and seed data for buyers and sellers.',
    reply:
      'Created `package.json`, the database layer (a schema for reference and a JSON store), a seed script with demo buyer and seller accounts, and the README.',
    files: ['package.json', '.env.example', '.gitignore', 'README.md', 'database/', 'data/'],
    opens: ['package.json', 'database/db.js'],
  },
  {
    prompt:
      'Build the Express API server with authentication, product routes, and Razorpay payment endpoints.',
    reply:
      'Added `server.js` with the sign-in API, seller product management with image upload, the buyer catalog, and the `create-order` and `verify` routes for Razorpay.',
    files: ['server.js'],
    opens: ['server.js'],
  },
  {
    prompt: 'Create a login screen that routes buyers and sellers to their dashboards.',
    reply:
      'Built the sign-in page, which leads each role to its own screen, with the shared API functions and the styling.',
    files: ['public/index', 'public/login', 'public/css/', 'public/js/api.js', 'public/js/auth.js'],
    opens: ['public/css/app.css', 'public/js/api.js', 'public/login.html'],
  },
  {
    prompt:
      'Build the seller dashboard and add-product flow with title, description, price, and image upload.',
    reply:
      'Built the seller’s product list and the add-product page, whose multipart form posts to `/api/seller/products`.',
    files: ['public/seller', 'public/js/seller'],
    opens: ['public/js/seller-add.js', 'public/seller.html'],
  },
  {
    prompt: 'Build the buyer storefront with product grid, shopping cart, and Razorpay checkout.',
    reply:
      'Built the storefront: the catalog, a cart panel and the Razorpay checkout. Without keys the demo checkout steps in.',
    files: ['public/buyer', 'public/js/buyer', 'uploads/'],
    opens: ['public/js/buyer.js', 'public/buyer.html'],
  },
  {
    prompt: 'Install dependencies, seed the database, and start the server.',
    reply:
      'Ran `npm install`, seeded `data/shoplite.json` and started the server on port 3847. Click **Open Live Preview** when you are ready to try the app.',
    runs: ['setup'],
  },
];
