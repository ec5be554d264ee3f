/**
 * ShopLite Pro: one shop for buyers and sellers. Its data is in data/shoplite.json, the pictures are in uploads/.
 * With Razorpay's test keys in .env payments go through its test window; without them the demo checkout runs.
 */
require('dotenv').config();
const { createHmac, randomBytes, timingSafeEqual } = require('node:crypto');
const fs = require('node:fs');
const path = require('node:path');
const express = require('express');
const multer = require('multer');
const { readDb, writeDb, nextId, verifyPassword, DB_PATH } = require('./database/db');
const { seed } = require('./database/seed');

const PORT = Number(process.env.PORT) || 3847;
const UPLOADS = path.join(__dirname, 'uploads');
const { RAZORPAY_KEY_ID: KEY_ID, RAZORPAY_KEY_SECRET: KEY_SECRET } = process.env;
const BROWSER_KEY = process.env.RAZORPAY_KEY_PUBLIC || KEY_ID || '';

/** Undefined while the demo checkout runs. */
const gateway = openGateway();

function openGateway() {
  if (!KEY_ID || !KEY_SECRET) return undefined;
  try {
    const Razorpay = require('razorpay');
    return new Razorpay({ key_id: KEY_ID, key_secret: KEY_SECRET });
  } catch {
    console.log('The razorpay package is not installed: the demo checkout runs.');
    return undefined;
  }
}

const app = express();

// @include own-pages.js

// @include listen.js

app.use(express.json());
fs.mkdirSync(UPLOADS, { recursive: true });
app.use(
  '/uploads',
  express.static(UPLOADS, {
    // Sellers may upload anything. Whoever opens it here sees it, but it cannot act as the shop.
    setHeaders: (response) =>
      response.set({ 'Content-Security-Policy': 'sandbox', 'X-Content-Type-Options': 'nosniff' }),
  }),
);
app.use(express.static(path.join(__dirname, 'public')));

const refuse = (response, status, message) => response.status(status).json({ ok: false, message });

// ---- who is there

/** By token: `userId`, `role`, `email` and `name`. A restart signs everybody out. */
const sessions = new Map();

const tokenOf = (request) => (request.get('Authorization') ?? '').replace(/^Bearer\s+/i, '');

function signedIn(request, response, next) {
  request.user = sessions.get(tokenOf(request));
  return request.user ? next() : refuse(response, 401, 'Not signed in');
}

const seller = [
  signedIn,
  (request, response, next) =>
    request.user.role === 'seller' ? next() : refuse(response, 403, 'Seller only'),
];

app.post('/api/auth/login', (request, response) => {
  const email = String(request.body.email ?? '')
    .trim()
    .toLowerCase();
  const user = readDb().users.find((one) => one.email === email);
  if (!user || !verifyPassword(request.body.password ?? '', user.password)) {
    return refuse(response, 401, 'Invalid email or password');
  }
  const { id, role, name } = user;
  const token = randomBytes(24).toString('hex');
  sessions.set(token, { userId: id, role, email, name });
  return response.json({ ok: true, token, role, user: { id, name, email } });
});

app.post('/api/auth/logout', signedIn, (request, response) => {
  sessions.delete(tokenOf(request));
  response.json({ ok: true });
});

app.get('/api/auth/me', signedIn, ({ user }, response) => {
  const { userId: id, name, email, role } = user;
  response.json({ ok: true, user: { id, name, email, role } });
});

// ---- products

app.get('/api/products', (_request, response) => response.json({ ok: true, products: readDb().products }));

app.get('/api/seller/products', seller, ({ user }, response) => {
  const products = readDb().products.filter(({ seller_id }) => seller_id === user.userId);
  response.json({ ok: true, products });
});

/** Held in memory until the product is known to be complete. */
const onePicture = multer({
  storage: multer.memoryStorage(),
  limits: { fileSize: 5 * 1024 * 1024 },
}).single('image');

app.post('/api/seller/products', seller, onePicture, ({ body, file, user }, response) => {
  const title = String(body.title ?? '').trim();
  const price = Number(body.price ?? 0);
  if (!title || !price || !Number.isFinite(price)) return refuse(response, 400, 'Title and price required');
  const db = readDb();
  const product = {
    id: nextId(db, 'product'),
    seller_id: user.userId,
    title,
    description: String(body.description ?? '').trim(),
    price,
    image_url: `/uploads/${file ? keepPicture(file) : 'sample-product.svg'}`,
    created_at: new Date().toISOString(),
  };
  db.products.push(product);
  writeDb(db);
  return response.json({ ok: true, product });
});

function keepPicture({ originalname, buffer }) {
  const name = `${Date.now()}-${(originalname || 'image').replace(/[^\w.-]/g, '_').slice(-200)}`;
  fs.writeFileSync(path.join(UPLOADS, name), buffer);
  return name;
}

// ---- payment: an order is asked for, paid in the browser, and stands once the payment is verified

app.get('/api/config', (_request, response) =>
  response.json({ ok: true, razorpayEnabled: gateway !== undefined, razorpayKey: BROWSER_KEY, port: PORT }),
);

app.post('/api/razorpay/create-order', signedIn, async ({ body, user }, response) => {
  try {
    // The gateway counts in paise.
    const amount = Math.round(Number(body.amount) * 100);
    if (!(amount >= 100 && amount < Infinity)) return refuse(response, 400, 'Invalid amount');
    const order = await (gateway ?? demoGateway).orders.create({
      amount,
      currency: 'INR',
      receipt: `shoplite_${Date.now()}`,
    });
    const db = readDb();
    const payment = { order_id: order.id, buyer_id: user.userId, total: amount / 100 };
    writeDb({ ...db, payments: [...(db.payments ?? []), payment] });
    const about = { orderId: order.id, amount: order.amount, currency: order.currency };
    return response.json(
      gateway
        ? { ok: true, ...about, key: BROWSER_KEY }
        : { ok: true, demo: true, ...about, key: process.env.RAZORPAY_KEY_PUBLIC || 'demo' },
    );
  } catch (failure) {
    return refuse(response, 500, failure?.error?.description || 'Razorpay error');
  }
});

let lastDemoOrder = 0;
const demoGateway = {
  orders: {
    create({ amount, currency }) {
      lastDemoOrder = Math.max(Date.now(), lastDemoOrder + 1);
      return { id: `order_demo_${lastDemoOrder}`, amount, currency };
    },
  },
};

app.post('/api/razorpay/verify', signedIn, ({ body, user }, response) => {
  const { razorpay_order_id, razorpay_payment_id = 'demo_pay' } = body;
  const db = readDb();
  const payment = db.payments?.find(
    ({ order_id, buyer_id }) => order_id === razorpay_order_id && buyer_id === user.userId,
  );
  if (!payment || (gateway && !isSigned(body))) return refuse(response, 400, 'Payment verification failed');
  // A payment that is told twice is still one order.
  const standing = db.orders.find((order) => order.razorpay_order_id === razorpay_order_id);
  if (standing) return response.json({ ok: true, order: standing });
  const order = {
    id: nextId(db, 'order'),
    buyer_id: user.userId,
    total: payment.total,
    razorpay_order_id,
    razorpay_payment_id,
    status: 'paid',
    created_at: new Date().toISOString(),
  };
  db.orders.push(order);
  writeDb(db);
  return response.json({ ok: true, order });
});

/** Razorpay signs the ids of order and payment with the secret that only it and this server know. */
function isSigned({ razorpay_order_id, razorpay_payment_id, razorpay_signature }) {
  if (!razorpay_payment_id || !razorpay_signature) return false;
  const text = `${razorpay_order_id}|${razorpay_payment_id}`;
  const expected = Buffer.from(createHmac('sha256', KEY_SECRET).update(text).digest('hex'));
  const given = Buffer.from(String(razorpay_signature));
  return given.length === expected.length && timingSafeEqual(given, expected);
}

/** Whatever hinders an answer the person reads in the page. */
app.use(({ code, status = 500, message }, _request, response, _next) =>
  code === 'LIMIT_FILE_SIZE'
    ? refuse(response, 413, 'The picture is larger than 5 MB')
    : refuse(response, status, message),
);

if (!fs.existsSync(DB_PATH)) seed();
listen(() => console.log(`ShopLite Pro demo running at http://127.0.0.1:${PORT}`));
