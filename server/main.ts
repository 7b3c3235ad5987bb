/*
 * Runs either the server or a single command, and gives the exit code. The settings are read first
 * in both cases, so a command needs valid ones too.
 */
import { createMailSender, startAccountServer } from "./account-server";
import { COMMANDS } from "./commands";
import { readSettings, SettingsError } from "./settings";

/** `npm run server`. The settings are in the environment; the README tells of them. */
export async function main(args: readonly string[]): Promise<number> {
  try {
    const settings = readSettings(process.env);
    // The await keeps a rejection inside this try, so that a SettingsError from serve also ends in
    // its message and a 1.
    if (args.length === 0) return await serve(settings);
    const [name = "", argument = ""] = args;
    // Without hasOwn, a name such as `toString` would find a function that objects inherit.
    const command = Object.hasOwn(COMMANDS, name) ? COMMANDS[name] : undefined;
    if (!command) throw new SettingsError(`There are the commands ${Object.keys(COMMANDS).join(", ")}.`);
    const sendMail = createMailSender(settings, (error) => console.error(error));
    console.log(await command(settings.folder, argument, sendMail));
    return 0;
  } catch (error) {
    if (!(error instanceof SettingsError)) throw error;
    console.error(error.message);
    return 1;
  }
}

async function serve(settings: ReturnType<typeof readSettings>): Promise<number> {
  const server = await startAccountServer(settings, (error) => console.error(error));
  console.log(
    `Quimbel's server listens on ${settings.host}:${server.port} and keeps everything in ${settings.folder}.`,
  );
  console.log(`Its address is ${server.address}`);
  if (!settings.sendmail) console.log("E-mails aren't sent: they lie in the folder “mail” there.");
  // Holds serve open until the first signal. Each listener works once, so a second SIGINT during
  // close no longer meets it.
  await new Promise((resolve) => {
    for (const signal of ["SIGINT", "SIGTERM"] as const) process.once(signal, resolve);
  });
  await server.close();
  return 0;
}
