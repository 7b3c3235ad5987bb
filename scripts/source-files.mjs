import { readdirSync } from "node:fs";

const NO_SOURCES = /^(?:\.|(?:node_modules|build|test-results)$)/;

/** The TypeScript files of the repository, or of some folders in it, by their place there. Needs no version control. */
export function sourceFiles(folders = [""]) {
  const found = [];
  const look = (folder) => {
    for (const entry of readdirSync(folder || ".", { withFileTypes: true })) {
      const file = folder ? `${folder}/${entry.name}` : entry.name;
      if (NO_SOURCES.test(entry.name)) continue;
      if (entry.isDirectory()) look(file);
      else if (/\.tsx?$/.test(entry.name)) found.push(file);
    }
  };
  for (const folder of folders) look(folder);
  return found.sort();
}
