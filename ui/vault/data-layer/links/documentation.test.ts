/*
 * Builds a vault of sixty linked pages, renames ten of them and an image, moves a folder, and then
 * compares links and lines with the state before. The origins map ties each current path to its
 * first name, so that link targets can be compared although paths have changed. It has to be
 * brought up to date after each step, as later steps and the comparisons at the end read it.
 */
import { expect, it, onTestFinished } from "vitest";
import { folderOf, normalizePathSegments } from "../../../../shared/fs/paths";
import { extractLinkDestinations } from "../../../note/links/link-destinations";
import { parseWikilinkTarget } from "../../../note/links/wikilinks";
import { fileKeyOf } from "../../index/path-rules";
import { openTestVault, type TestVault } from "../test-vault";

const SECTIONS = ["guides", "guides/setup", "api", "api/v2", "blog/2019"];
const PER_SECTION = 12;

/** A documentation as public ones are written: nobody's notes, with the habits of many hands. */
function documentation(): Record<string, string> {
  // Twelve pages in each of five folders make sixty. Numbers 0, 5 and 10 have a space in their
  // names, so links to them need %20 or angle brackets.
  const pages = SECTIONS.flatMap((folder) =>
    Array.from({ length: PER_SECTION }, (_, at) => `${folder}/${at % 5 === 0 ? `Page ${at}` : `page-${at}`}.md`),
  );
  const files: Record<string, string> = { "img/logo.png": "logo", "guides/setup/step (1).png": "step" };
  pages.forEach((path, at) => {
    // The page at position 1 links to positions 8 to 13 for the steps 1 to 6; the remainder wraps
    // later pages round to the start.
    const to = (step: number) => pages[(at * 7 + step) % pages.length]!;
    const relative = (target: string) => {
      // One step up for each folder of the page: ../../ from guides/setup, ../ from api.
      const up = "../".repeat(folderOf(path).split("/").length);
      return folderOf(target) === folderOf(path) ? `./${target.slice(folderOf(path).length + 1)}` : up + target;
    };
    const encoded = (target: string) => relative(target).replaceAll(" ", "%20");
    // The odd spacing, quotes, tabs and trailing blanks are there on purpose: a rewrite that
    // tidies a line would show in the comparison at the end.
    const lines = [
      ...(at % 3 === 0 ? ["---", `sidebar_position:   ${at}`, `id: '00${at}'`, "tags: [a,  b]", "---"] : []),
      `# ${path} #`,
      "",
      `See [the  next](${encoded(to(1))}), [part](${encoded(to(2))}#some-part "Title") and [[${to(3).slice(0, -3)}]].  `,
      "* a list\t",
      `\t* [deep](<${relative(to(4))}>)`,
      "<br>",
      `![logo](${relative("img/logo.png")}) ![step](/guides/setup/step%20%281%29.png)`,
      "",
      `[by name][n] and [outside](https://example.com/${at}.md), \`[code](${encoded(to(1))})\``,
      "",
      `[n]: ${encoded(to(5))}`,
      "| a | b |",
      "|:-:|---|",
      `| [x](${encoded(to(6))}) | y |`,
    ];
    // Position 0 gets CRLF between its lines and a bare line feed at the end, position 1 has line
    // feeds and none at the end.
    files[path] = lines.join(at % 4 === 0 ? "\r\n" : "\n") + (at % 2 === 0 ? "\n" : "");
  });
  return files;
}

/** Where every link leads, by the first names of the files. */
function targets({ data }: TestVault, files: Readonly<Record<string, string>>, nameOf: (path: string) => string) {
  const pages = Object.entries(files).filter(([path]) => path.endsWith(".md"));
  return pages
    .map(([path, text]) => {
      const links = extractLinkDestinations(text).flatMap(({ destination, bindingSpec }) => {
        const link = bindingSpec && parseWikilinkTarget(bindingSpec);
        // A link that resolves to no file becomes an empty path, which nameOf then reports as
        // nothing.
        if (link) return data._resolveLinkedFile(fileKeyOf(path), link)?.slice(fileKeyOf("").length) ?? "";
        if (destination.startsWith("https:")) return [];
        // The fragment goes before decoding, so that an encoded # in a file name is not taken for
        // the start of one.
        const place = decodeURIComponent(destination.replace(/#.*$/, ""));
        return normalizePathSegments(place.startsWith("/") ? place : `${folderOf(path)}/${place}`);
      });
      return [path, ...links].map(nameOf).join(" > ");
    })
    .sort();
}

it("leads every link of a documentation to the same file after renames and a moved folder, and changes no other line", async () => {
  const before = documentation();
  const vault = await openTestVault(before);
  onTestFinished(() => vault.data.shutdown());
  const { data, fs } = vault;
  /** Each file by its first name. */
  const origins = new Map(Object.keys(before).map((path) => [path, path]));
  const nameOf = (path: string) => origins.get(path) ?? `nothing at ${path}`;
  const own = () => Object.fromEntries(Object.entries(fs.texts()).filter(([path]) => !path.startsWith(".")));
  const first = targets(vault, own(), nameOf);
  // A link that led nowhere from the start would prove nothing by leading nowhere afterwards.
  expect(first.join("\n")).not.toContain("nothing");
  const moved = (from: string, to: string) => {
    // A copy is walked, since the loop takes entries out and adds them again at the end of the
    // map.
    for (const [path, origin] of [...origins]) {
      if (path !== from && !path.startsWith(`${from}/`)) continue;
      origins.delete(path);
      origins.set(to + path.slice(from.length), origin);
    }
  };
  const names = ["intro", "Überblick", "a & b", "C# (new)", "v1.2", "100% done", "it's", "x_y", "last one", "Page 1"];
  for (const [at, name] of names.entries()) {
    // Renamed pages go to the end of the map, so the positions 1, 6, 11 and on to 46 never hit one
    // twice. They fall on page-1 and page-7 of each folder.
    const path = [...origins.keys()].filter((each) => each.endsWith(".md"))[at * 5 + 1]!;
    moved(path, await data.renameVaultFile(path, `${name}.md`));
  }
  moved("img/logo.png", await data.renameVaultFile("img/logo.png", "new logo.png"));
  await data.moveFolder("guides/setup", "api");
  moved("guides/setup", "api/setup");
  const after = own();
  expect(Object.keys(after).sort()).toEqual([...origins.keys()].sort());
  expect(targets(vault, after, nameOf)).toEqual(first);

  for (const [path, text] of Object.entries(after)) {
    // Split at the line feed alone, so that a lost carriage return counts as a difference too.
    const old = before[nameOf(path)]!.split("\n");
    const lines = text.split("\n");
    expect(lines.length, path).toBe(old.length);
    lines.forEach((line, at) => {
      if (line === old[at]) return;
      // Only addresses differ.
      const plain = (each: string) =>
        each.replace(/\]\((?:[^()]|\([^()]*\))*\)|\[\[[^\]]*\]\]|^\[n\]: .*?(?=\r?$)/g, "");
      expect(plain(line), `${path}:${at + 1}`).toBe(plain(old[at]!));
      if (old[at]!.includes("(./") && !line.includes("(../")) expect(line).toContain("(./");
    });
  }
});
