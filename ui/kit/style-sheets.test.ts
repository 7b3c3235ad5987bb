import { readdirSync, readFileSync } from "node:fs";
import { expect, it } from "vitest";

it("has no style rule for which every new element in the window makes the browser look at those around it", () => {
  const filesIn = (folder: string) =>
    readdirSync(folder, { recursive: true }).map((name) => `${folder}/${String(name)}`);
  const sheets = [...filesIn("ui"), ...filesIn("core-pages")].filter((file) => file.endsWith(".css"));
  expect(sheets.length).toBeGreaterThan(100);
  const costly = sheets.flatMap((sheet) => {
    const conditions = readFileSync(sheet, "utf8").matchAll(/:has\(((?:[^()]|\([^()]*\))*)\)/g);
    // What is looked for needs a class or a tag: only elements that have it are followed up then.
    return [...conditions].filter(([, sought]) => /[*[]|:not\(/.test(sought!)).map(([rule]) => `${sheet}: ${rule}`);
  });
  expect(costly).toEqual([]);
});
