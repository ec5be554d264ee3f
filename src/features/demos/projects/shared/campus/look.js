// Loads the Fraunces and Manrope web fonts for the including page.
loadFonts(
  'https://fonts.googleapis.com/css2?family=Fraunces:opsz,wght@9..144,500..700&family=Manrope:wght@400..700&display=swap',
);
