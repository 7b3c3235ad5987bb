/*
 * Runs the local provider server from the command line, prints the address it really got, and
 * keeps the process waiting until Ctrl+C, after which it returns 0 as the result.
 */
import { parseArgs } from "node:util";
import { startStandIn } from "./server";

/** `npm run ai-provider -- --port 4600`, then `QUIMBEL_STAND_IN=http://127.0.0.1:4600 npm start`. */
export async function main(args: readonly string[]): Promise<number> {
  const { values } = parseArgs({ args: [...args], options: { port: { type: "string", default: "4600" } } });
  const { origin } = await startStandIn({ port: Number(values.port) });
  console.log(`Models and translators answer at ${origin}. Any text does as a key.`);
  console.log(`Start the application with QUIMBEL_STAND_IN=${origin}`);
  await new Promise((resolve) => process.once("SIGINT", resolve));
  return 0;
}
