// In a plain browser, answers for the files of plug-ins that the window has checked and put into the cache.
const ROUTE = "/plugin-resources/";
const CACHE = "quimbel-plugin-resources";

addEventListener("install", () => skipWaiting());
// A window that was loaded past its cache has no worker, and asks for this one.
for (const type of ["activate", "message"]) addEventListener(type, (event) => event.waitUntil(clients.claim()));

addEventListener("fetch", (event) => {
  const { pathname, origin } = new URL(event.request.url);
  if (origin !== location.origin || !pathname.startsWith(ROUTE)) return;
  const find = async () => (await (await caches.open(CACHE)).match(pathname)) ?? new Response(null, { status: 404 });
  event.respondWith(find());
});
