/** Open pages hear of every change at /api/stream. Gives back what tells them: broadcast('name', data), or '' for no name. */
function openStream(app, name, snapshot) {
  const pages = new Set();
  const messageOf = (event, data) => `${event && `event: ${event}\n`}data: ${JSON.stringify(data)}\n\n`;

  app.get('/api/stream', (request, response) => {
    response.writeHead(200, {
      'Content-Type': 'text/event-stream',
      'Cache-Control': 'no-cache',
      Connection: 'keep-alive',
    });
    response.write(messageOf(name, snapshot()));
    pages.add(response);
    request.on('close', () => pages.delete(response));
  });

  return function broadcast(event, data) {
    for (const page of pages) {
      try {
        page.write(messageOf(event, data));
      } catch {
        pages.delete(page);
      }
    }
  };
}
