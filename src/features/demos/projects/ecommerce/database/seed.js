// Fills the shop's database with demo data. shop() builds the whole state in memory, and seed()
// writes it over whatever was saved before and prints the logins. The server calls seed() at
// startup when the database file does not exist.
require('dotenv').config();
const { writeDb, DB_PATH, hashPassword } = require('./db');

const PASSWORD = 'trial58';
const BUYER = 'buyer@shoplite.example';
const SELLER = 'seller@shoplite.example';

/**
 * Emails must be written in lower case, because login lowercases what is typed and then compares
 * exactly.
 */
const account = (id, role, email, name) => ({ id, email, password: hashPassword(PASSWORD), role, name });

/** A shop on its first day: one buyer, one seller and three products. */
function shop() {
  const product = (id, title, description, price, picture) => ({
    id,
    seller_id: 2,
    title,
    description,
    price,
    image_url: `/uploads/sample-${picture}.svg`,
    created_at: new Date().toISOString(),
  });
  // Each nextId stands one above the highest id used here, so the first product added later gets
  // 4.
  return {
    users: [account(1, 'buyer', BUYER, 'Asha Rao'), account(2, 'seller', SELLER, 'Kabir Mehta')],
    products: [
      product(1, 'Wireless Headphones', 'Noise-cancelling over-ear headphones.', 79.99, 'headphones'),
      product(2, 'Smart Watch', 'Fitness tracking and notifications.', 149, 'watch'),
      product(3, 'Travel Backpack', 'Water-resistant 30L backpack.', 59.5, 'bag'),
    ],
    orders: [],
    nextId: { user: 3, product: 4, order: 1 },
  };
}

function seed() {
  writeDb(shop());
  console.log(`Database seeded: ${DB_PATH}`);
  console.log(`Demo logins — ${BUYER} / ${SELLER} (${PASSWORD})`);
}

module.exports = { seed };

if (require.main === module) seed();
