#!/usr/bin/env node
import { createPlugin } from "./create-plugin";
import { readOptions } from "./options";

try {
  const { folder, id } = await createPlugin(readOptions(process.argv.slice(2)));
  console.log(`Created ${id} in ${folder}.`);
} catch (error) {
  console.error(error instanceof Error ? error.message : error);
  process.exitCode = 1;
}
