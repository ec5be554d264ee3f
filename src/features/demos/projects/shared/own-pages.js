/** Any website that is open in the same browser can reach this port: it reads nothing here and changes nothing. */
app.use((request, response, next) => {
  const { host = '', origin = `http://${host}` } = request.headers;
  const isOwn = /^(127\.0\.0\.1|localhost)(:\d+)?$/i.test(host) && origin === `http://${host}`;
  response.set('Cross-Origin-Resource-Policy', 'same-origin');
  return isOwn
    ? next()
    : response.status(403).send('Only pages of this project, on this machine, are answered.');
});
