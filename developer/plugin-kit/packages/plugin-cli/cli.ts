#!/usr/bin/env node
import path from "node:path";
import { buildPlugin } from "./build";
import { checkPlugin } from "./check";
import { testPlugin } from "./test-runner";

const HELP = `Usage: quimbel-plugin <command> …, in the folder of a plug-in

  build   makes dist/ of the sources: all that the application needs of them
  check   looks at dist/ as the application would
  test    runs the tests in test/`;

const COMMANDS: Readonly<Record<string, (folder: string) => Promise<string>>> = {
  build: buildPlugin,
  check: checkPlugin,
  test: testPlugin,
};

const names = process.argv.slice(2);
// All names are checked before the first command runs, so `build chekc` prints the help and builds
// nothing. `Object.hasOwn` keeps inherited names such as `toString` from passing as commands.
if (names.length > 0 && names.every((name) => Object.hasOwn(COMMANDS, name))) {
  try {
    // Commands run one after another in the order given, and the first failure skips the rest: in
    // `build check`, a failed build is never checked.
    for (const name of names) console.log(await COMMANDS[name]!(path.resolve()));
  } catch (error) {
    console.error(error instanceof Error ? error.message : error);
    process.exitCode = 1;
  }
} else {
  console.error(HELP);
  process.exitCode = 1;
}
