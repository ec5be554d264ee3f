/** Builds the application before the whole-system tests, so that they never drive an old one. */
export { buildAnew as setup } from '../scripts/build.js';
