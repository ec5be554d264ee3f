/*
 * Takes one browser page through both roles of the shop demo: a seller signs in and publishes a
 * product, then a buyer finds it, puts it in the cart and pays. The steps build on each other,
 * since the product on sale exists only because the seller part has made it, and the buyer signs
 * in on the login page that the logout leads to.
 */
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { openPage } from './demo-page.ts';
import { startProject } from './demo-project.ts';

const PICTURE = join(
  import.meta.dirname,
  '../src/features/demos/projects/launch/public/assets/launchpad/rocket.png',
);

test('what a seller adds with a picture is bought in the demo checkout, without the network', async () => {
  const project = await startProject('ecommerce');
  const page = await openPage(`${project.url}/buyer.html`);
  const press = (name: string | RegExp) => page.getByRole('button', { name }).click();
  // It waits for the login page first, so it can follow a step that leads there. After a refused
  // attempt the address still matches, and fill replaces what the fields held.
  const signIn = async (email: string, password: string) => {
    await page.waitForURL('**/login.html');
    await page.getByLabel('Email').fill(email);
    await page.getByLabel('Password').fill(password);
    await press('Sign in');
  };

  await signIn('seller@shoplite.example', 'wrong');
  await expect.poll(() => page.getByRole('alert').innerText()).toBe('Invalid email or password');
  await signIn('seller@shoplite.example', 'trial58');
  await page.getByRole('link', { name: 'Add product' }).click();
  await page.getByLabel('Title').fill('<b>Toy</b> rocket');
  await page.getByLabel('Price (INR)').fill('34.5');
  await page.getByLabel('Product image').setInputFiles(PICTURE);
  await press('Publish product');
  await page.waitForURL('**/seller.html');
  // A seller is sent from the buyer page to the login page but stays signed in, as the seller page
  // still offers Logout afterwards.
  await page.goto(`${project.url}/buyer.html`);
  await page.waitForURL('**/login.html');
  await page.goto(`${project.url}/seller.html`);
  await press('Logout');

  await signIn('buyer@shoplite.example', 'trial58');
  const rocket = page.getByRole('article').filter({ hasText: '<b>Toy</b> rocket' });
  const picture = rocket.locator('img');
  // An image that could not be loaded has a natural width of 0, so the uploaded file must really
  // be served and decoded.
  await expect.poll(() => picture.evaluate((img: HTMLImageElement) => img.naturalWidth)).toBeGreaterThan(0);
  await rocket.getByRole('button').click();
  await rocket.getByRole('button').click();
  // The cart has to outlast a reload: two clicks make 2 pieces, and 2 × 34.5 gives ₹69.00.
  await page.reload();
  await press('Cart (2)');
  expect(await page.getByRole('listitem').allInnerTexts()).toEqual(['<b>Toy</b> rocket × 2\n₹69.00']);
  await press('Pay with Razorpay');
  const message = page.getByRole('dialog');
  await expect.poll(() => message.innerText()).toContain('Demo checkout complete');
  expect(await message.innerText()).toContain('Order 1 · ₹69.00');
  await press('OK');
  await press('Cart (0)');
  await press('Pay with Razorpay');
  await expect.poll(() => message.innerText()).toContain('Cart is empty');
});
