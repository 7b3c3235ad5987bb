import path from "node:path";
import { serveInterface } from "./serve";

/** `npm run start:browser [port]`: the interface for a plain browser on this computer. */
export async function main([port = "4180"]: readonly string[]): Promise<number> {
  const server = await serveInterface(path.resolve("build/app"), Number(port));
  console.log(`Open ${server.address} in a browser, best in Chrome or Edge. Ctrl+C ends it.`);
  console.log(`${server.address}?storage=opfs keeps the notes in the browser's own storage, to try things.`);
  await new Promise((resolve) => {
    for (const signal of ["SIGINT", "SIGTERM"] as const) process.once(signal, resolve);
  });
  server.close();
  return 0;
}
