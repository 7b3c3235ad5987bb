#!/usr/bin/env node
import { createPlugin } from "./create-plugin";
import { readOptions } from "./options";

try {
  const { folder, id, template } = await createPlugin(readOptions(process.argv.slice(2)));
  console.log(`Created ${id} in ${folder}.`);
  if (template === "react")
    console.log("React itself comes from the package registry, so that installing needs a network.");
} catch (error) {
  console.error(error instanceof Error ? error.message : error);
  // Setting the code instead of calling `process.exit` lets Node finish its output before it ends
  // with status 1.
  process.exitCode = 1;
}
