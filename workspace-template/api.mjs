// The app's own backend. A key is "METHOD /path"; a handler gets the web Request and the `:parts` of
// the path, and returns data, which is sent as JSON, or a Response. For example:
//   'PUT /api/notes/:id': async (request, { id }) => saveNote(id, await request.json()),
export const routes = {
  'GET /api/health': () => ({ status: 'ready' }),
}
