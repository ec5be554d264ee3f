/*
 * Tests the shop over HTTP as a buyer, a seller or nobody, and looks into its data file and
 * folders where an answer alone would not prove enough. `signIn` yields requests that carry a
 * token, and `publish` sends the product form. A purchase takes two calls: `PAY` fixes the amount
 * and gives an order id, and `VERIFY` turns that id into a stored order. This is tried once
 * without keys, in demo mode, and once with keys and a gateway answered inside the server process.
 */
import { createHmac } from 'node:crypto';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { startProject } from '../../../test/demo-project.ts';
import { gitAt } from '../../../test/git.ts';

type Project = Awaited<ReturnType<typeof startProject>>;

async function signIn(project: Project, role: 'buyer' | 'seller') {
  // Blanks and capitals are there on purpose: the shop must find the account all the same.
  const account = { email: ` ${role.toUpperCase()}@shoplite.example `, password: 'trial58' };
  const answer = await project.post('/api/auth/login', account);
  expect(answer).toMatchObject({ ok: true, role, token: expect.stringMatching(/^[0-9a-f]{48}$/) });
  // The scheme is written small, so the server must not insist on `Bearer`.
  const headers = { Authorization: `bearer ${answer.token}` };
  return {
    headers,
    post: (path: string, body?: unknown) => project.post(path, body, headers),
    get: async (path: string) => (await fetch(project.url + path, { headers })).json(),
  };
}

/** Posts the form of the add-product page; a file that is not named has no picture. */
async function publish(project: Project, headers: HeadersInit, fields: object, name = '', size = 9) {
  // No content type is set by hand: `fetch` adds it together with the boundary that separates the
  // form's fields.
  const body = new FormData();
  for (const [field, value] of Object.entries(fields)) body.set(field, value);
  if (name) body.set('image', new File(['x'.repeat(size)], name));
  const response = await fetch(`${project.url}/api/seller/products`, { method: 'POST', headers, body });
  // An answer that is not JSON leaves just the status to compare.
  return { status: response.status, ...(await response.json().catch(() => ({}))) };
}

/**
 * Read from the disk, so it shows what was really stored and not only what was answered.
 */
const orders = (project: Project) => JSON.parse(project.readFile('data/shoplite.json')).orders;
const PAY = '/api/razorpay/create-order';
const VERIFY = '/api/razorpay/verify';

test('a slip in the data is told in the page, and costs nothing once it is mended', async () => {
  const project = await startProject('ecommerce');
  const file = join(project.folder, 'data/shoplite.json');
  const text = readFileSync(file, 'utf8');
  // Taking the quotes off one key is enough to make the whole file unreadable as JSON.
  const slip = text.replace('"users"', 'users');
  // Takes the place of the outer `signIn`, which expects success and would fail on the first
  // answer.
  const signIn = () =>
    project.post('/api/auth/login', { email: 'buyer@shoplite.example', password: 'trial58' });
  writeFileSync(file, slip);
  expect(await signIn()).toMatchObject({
    message: expect.stringMatching(/^data\/shoplite.json is no valid JSON/),
  });
  // The server must not write over the file while it cannot read it, or the person's data would be
  // lost to a typing slip.
  expect(readFileSync(file, 'utf8')).toBe(slip);
  writeFileSync(file, text);
  // There is no restart in between, so the mended file is read again on request.
  expect(await signIn()).toMatchObject({ ok: true });
});

test('a commit of all files leaves out the payment keys', async () => {
  const { folder } = await startProject('ecommerce', { files: { '.env': 'RAZORPAY_KEY_SECRET=mine' } });
  const git = gitAt(folder);
  git('init', '--quiet');
  git('add', '--all');
  // The pattern fits both files, so the missing `.env` shows that git ignored it, while the
  // example is still committed.
  expect(git('ls-files', '.env*')).toBe('.env.example\n');
});

test('who is not signed in or no seller changes nothing, and leaves no file', async () => {
  const project = await startProject('ecommerce');
  expect(project.seeded).toContain('buyer@shoplite.example / seller@shoplite.example (trial58)');
  expect(project.readFile('data/shoplite.json')).not.toContain('trial58');
  // An unknown address and a wrong password get the same answer, so nobody learns from it which
  // accounts exist.
  const wrong = { status: 401, ok: false, message: 'Invalid email or password' };
  for (const email of ['nobody@shoplite.example', 'buyer@shoplite.example']) {
    expect(await project.post('/api/auth/login', { email, password: 'x' })).toEqual(wrong);
  }
  const buyer = await signIn(project, 'buyer');
  const product = { title: 'Mug', price: '10' };
  // Without a token the answer is 401; with a token of the wrong role it is 403. Both requests
  // carry a picture, so that the folder can be checked for leftovers afterwards.
  expect(await publish(project, {}, product, 'mug.png')).toMatchObject({ status: 401 });
  expect(await publish(project, buyer.headers, product, 'mug.png')).toEqual({
    status: 403,
    ok: false,
    message: 'Seller only',
  });
  expect(readdirSync(join(project.folder, 'uploads')).filter((name) => name.endsWith('.png'))).toEqual([]);
  expect(await buyer.get('/api/auth/me')).toMatchObject({ user: { role: 'buyer' } });
  await buyer.post('/api/auth/logout');
  // The same token is sent again, so signing out must end it on the server and not just in the
  // page.
  expect(await buyer.get('/api/auth/me')).toEqual({ ok: false, message: 'Not signed in' });
});

test('a seller adds products with a picture or without, and buyers see them', async () => {
  const project = await startProject('ecommerce');
  const { headers, get } = await signIn(project, 'seller');
  const lamp = await publish(project, headers, { title: ' Lamp ', price: '34' }, 'desk lamp (new).png');
  // Three products are there from the start, so this one is the fourth. The title loses its
  // blanks, and the price arrives as text but is stored as a number.
  expect(lamp.product).toMatchObject({ id: 4, seller_id: 2, title: 'Lamp', description: '', price: 34 });
  // Blanks and brackets each become an underscore, hence two in a row for " (". The digits come
  // before the name.
  expect(lamp.product.image_url).toMatch(/^\/uploads\/\d+-desk_lamp__new_\.png$/);
  const plain = await publish(project, headers, { title: 'Mug', price: '-5' });
  expect(plain.product).toMatchObject({ id: 5, price: -5, image_url: '/uploads/sample-product.svg' });
  const refused = { status: 400, ok: false, message: 'Title and price required' };
  // In turn: a blank title, no price, a price of zero and one that is no number.
  for (const fields of [
    { title: ' ', price: '1' },
    { title: 'A' },
    { title: 'A', price: '0' },
    { title: 'A', price: 'x' },
  ]) {
    expect(await publish(project, headers, fields)).toEqual(refused);
  }
  // 5,300,000 bytes exceed 5 MB whether a megabyte is counted as 1,000,000 or as 1,048,576 bytes.
  expect(await publish(project, headers, { title: 'A', price: '1' }, 'a.png', 5_300_000)).toEqual({
    status: 413,
    ok: false,
    message: 'The picture is larger than 5 MB',
  });
  // Three from the start and two added; the refused ones have left nothing behind.
  expect((await get('/api/seller/products')).products).toHaveLength(5);
  expect((await project.get('/api/products')).products).toHaveLength(5);
});

test('what a seller uploads never runs as the shop', async () => {
  const project = await startProject('ecommerce');
  const { headers } = await signIn(project, 'seller');
  const { product } = await publish(project, headers, { title: 'A', price: '1' }, 'page.html');
  const served = (await fetch(project.url + product.image_url)).headers;
  // The upload is accepted as it is; the headers do the work. `sandbox` denies the page scripts
  // and the shop's origin, and `nosniff` keeps the browser from guessing another type.
  expect(served.get('content-security-policy')).toBe('sandbox');
  expect(served.get('x-content-type-options')).toBe('nosniff');
});

test('the demo checkout takes the amount that was asked for, once', async () => {
  const project = await startProject('ecommerce');
  const buyer = await signIn(project, 'buyer');
  expect(await project.get('/api/config')).toMatchObject({ razorpayEnabled: false, razorpayKey: '' });
  // The smallest amount must be at least 1, so 0.99 is refused too; `undefined` vanishes from the
  // JSON and stands for a missing field.
  for (const amount of [0.99, 0, 'x', undefined]) {
    expect(await buyer.post(PAY, { amount })).toEqual({ status: 400, ok: false, message: 'Invalid amount' });
  }
  // That is no number, and fails where one is made of it.
  expect(await buyer.post(PAY, { amount: { toString: 1 } })).toMatchObject({ status: 500 });
  // Sent together, so ids that depended on the moment alone could coincide.
  const [asked, next] = await Promise.all([
    buyer.post(PAY, { amount: 219.48 }),
    buyer.post(PAY, { amount: 1 }),
  ]);
  // The amount is in hundredths: 219.48 becomes 21948.
  expect(asked).toMatchObject({ demo: true, amount: 21948, currency: 'INR', key: 'demo' });
  expect(asked.orderId).toMatch(/^order_demo_\d+$/);
  expect(next.orderId).not.toBe(asked.orderId);

  // The `total` is a false claim by the client; the order below must still cost 219.48.
  const payment = { razorpay_order_id: asked.orderId, razorpay_payment_id: 'demo', total: 0.01 };
  const seller = await signIn(project, 'seller');
  const refused = { status: 400, ok: false, message: 'Payment verification failed' };
  // The order id belongs to the buyer who asked for it, so another account cannot use it. These
  // refusals do not use it up either: the buyer's own call succeeds afterwards.
  expect(await seller.post(VERIFY, payment)).toEqual(refused);
  expect(await buyer.post(VERIFY, { ...payment, razorpay_order_id: 'order_demo_1' })).toEqual(refused);
  expect(await buyer.post(VERIFY, {})).toEqual(refused);
  const { order } = await buyer.post(VERIFY, payment);
  expect(order).toMatchObject({
    id: 1,
    buyer_id: 1,
    total: 219.48,
    status: 'paid',
    razorpay_payment_id: 'demo',
  });
  // A repeated call, as after a lost answer, gets the same order back, and the file still holds
  // just one.
  expect(await buyer.post(VERIFY, payment)).toEqual({ status: 200, ok: true, order });
  expect(orders(project)).toEqual([order]);
});

test('with keys only a payment that the gateway has signed becomes an order', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'gateway-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const preload = join(folder, 'preload.js');
  // The function is written out as source text and called at once, so its body can use nothing
  // from this file, neither imports nor constants.
  writeFileSync(preload, `(${answerForGateway})()`);
  const project = await startProject('ecommerce', {
    env: {
      RAZORPAY_KEY_ID: 'rzp_test_1',
      RAZORPAY_KEY_SECRET: 'secret',
      NODE_OPTIONS: `--require ${preload}`,
    },
  });
  expect(await project.get('/api/config')).toMatchObject({
    razorpayEnabled: true,
    razorpayKey: 'rzp_test_1',
  });
  const buyer = await signIn(project, 'buyer');
  expect(await buyer.post(PAY, { amount: 13 })).toEqual({
    status: 500,
    ok: false,
    message: 'Unlucky amount',
  });
  const asked = await buyer.post(PAY, { amount: 34 });
  expect(asked).toEqual({
    status: 200,
    ok: true,
    orderId: 'order_abc',
    amount: 3400,
    currency: 'INR',
    key: 'rzp_test_1',
  });

  // The signature covers the order id and the payment id, joined by a bar, with the secret as key.
  const sign = (text: string) => createHmac('sha256', 'secret').update(text).digest('hex');
  const payment = { razorpay_order_id: 'order_abc', razorpay_payment_id: 'pay_1' };
  // The last one is correctly signed but for another payment. "é" is one character but two bytes
  // in UTF-8, and must end in the same refusal, not in an error.
  for (const razorpay_signature of [undefined, '', 'é', sign('order_abc|pay_2')]) {
    expect(await buyer.post(VERIFY, { ...payment, razorpay_signature })).toMatchObject({ status: 400 });
  }
  expect(orders(project)).toEqual([]);
  const signed = { ...payment, razorpay_signature: sign('order_abc|pay_1') };
  // The request names no amount; 34 comes from the order that was asked for before.
  expect(await buyer.post(VERIFY, signed)).toMatchObject({ ok: true, order: { total: 34 } });
});

/** Loaded into the server first: what its gateway client asks is answered here instead of over the network. */
function answerForGateway(): void {
  // The adapter is the part of axios that does the sending, so with this one in place no request
  // leaves the process. It receives the body already turned into text.
  require('axios').default.defaults.adapter = async (config: { data: string }) => {
    const { amount, currency } = JSON.parse(config.data);
    // Shaped like an axios error, whose `response` holds the status and the body of the refusal.
    const refusal = { response: { status: 400, data: { error: { description: 'Unlucky amount' } } } };
    if (amount === 1300) throw refusal;
    return { status: 200, data: { id: 'order_abc', amount, currency } };
  };
}
