/** Reached from this machine alone. */
function listen(started) {
  app.listen(PORT, '127.0.0.1', started).on('error', ({ code, message }) => {
    const isTaken = code === 'EADDRINUSE';
    console.error(
      isTaken ? `Port ${PORT} is taken. Live Preview may run this project there already.` : message,
    );
    // Without this, timers such as the farm's tick would keep the process running without a port.
    process.exit(1);
  });
}
