/*
 * Checks that giving a file an id and changing its properties leaves the rest of its text and
 * meaning alone, whichever program wrote the header. Most cases pass through `adopt`, which opens
 * a vault with one file, turns that into a note and hands back the text on the disk. Fixed samples
 * cover known oddities of YAML, TOML and JSON, and generated headers cover their combinations. The
 * other tests follow identity and age through outside edits, moves, restarts and a second device.
 */
import fc from "fast-check";
import { parse as parseToml } from "smol-toml";
import { describe, expect, it } from "vitest";
import { parse as parseYaml } from "yaml";
import { INDEX_FILE } from "../index/path-rules";
import { idOfFile } from "./notes/id-of-file";
import { openTestVault } from "./test-vault";

async function adopt(text: string, changes: Record<string, string | string[] | number> = {}) {
  const { data, text: read } = await openTestVault({ "in/File.md": text });
  // A file that has an id and a title is a note as it is.
  const id = await data.ensureId("bare:in/File.md");
  // Without changes no update runs, so `after` shows what adoption alone has written.
  if (Object.keys(changes).length > 0) await data.update(id, changes);
  return { id, data, meta: data.index.getNoteMeta(id)!, after: (await read("in/File.md"))! };
}

/** The lines of `after` that `before` doesn't have. Fails where one of `before` is gone, or has moved. */
function addedLines(before: string, after: string): string[] {
  // Walks both texts in step: a line equal to the next old one uses that up, any other counts as
  // added. From `a, b` to `a, x, b` this gives `x`. From `a, b` to `b, a` the old `b` is left
  // over, and the check below fails.
  const added: string[] = [];
  const old = before.split("\n");
  for (const line of after.split("\n")) {
    if (line === old[0]) old.shift();
    else added.push(line);
  }
  expect(old).toEqual([]);
  return added;
}

describe("adopting a file adds lines and changes none", () => {
  it.each<[string, string, { id?: string; title?: string; added?: string[] }]>([
    ["an id of many digits", "---\nid: 20210304153012345678\n---\nText", { id: "20210304153012345678" }],
    ["an id with zeros before it", "---\nid: 007\n---\nText", { id: "007" }],
    ["an alias below its anchor", "---\nauthor: &me Jo\ntitle: *me\n---\nText", { title: "*me" }],
    ["a title for each language", "---\ntitle:\n  en: Sea\n  de: Meer\n---\nText", { title: "File" }],
    ["a key in quotes", '---\n"created": 2020-01-02\n---\nText', { added: ["id", "title", "updated"] }],
    ["tags that look like something else", "---\ntags: ['true', \"0x0\", 7]\n---\nText", {}],
    ["text between rules", "---\n# My holiday\n\nAt the sea.\n\n---\n\nMore", { title: "File" }],
    ["an indented header", "---\n  author: Jo\n  title: Sea\n---\nText", { title: "Sea" }],
    ["three dots at its end", "---\ntitle: Sea\n...\nText\n\n---\n", { title: "Sea" }],
    ["Windows line ends", "---\r\ntitle: Sea\r\n---\r\nText\r\n", { title: "Sea" }],
    ["TOML", '+++\ntitle = "Sea"\nweight = 1_000\n\n[params]\nid = 5\n+++\n\nText', { title: "Sea" }],
    ["JSON", '{\n  "title": "Sea",\n  "params": { "id": 5 }\n}\n\nText', { title: "Sea" }],
  ])("%s", async (_, before, expected) => {
    const { id, meta, after, data } = await adopt(before);
    const added = addedLines(before, after);
    // The opening fence or brace has to stay first, or the other program would no longer see a
    // header.
    expect(after.split("\n")[0]).toBe(before.split("\n")[0]);
    if (expected.id) expect(id).toBe(expected.id);
    if (expected.title) expect(meta.title).toBe(expected.title);
    // `created` is missing from the expected keys because the file has it already, in quotes. A
    // second one would be a duplicate key.
    if (expected.added) expect(added.map((line) => line.split(":")[0])).toEqual(expected.added);
    const body = (await data.get(id))!.content;
    // The body must be a tail of the original text, so neither its line ends nor a rule inside it
    // may be touched.
    expect(before.endsWith(body)).toBe(true);
    // The sample with text between rules has no "Text" in it. For that one the slice is empty,
    // which any body contains.
    expect(body).toContain("Text".slice(0, before.includes("Text") ? 4 : 0));
    // What it is known by is in the file, and the next start reads the same.
    const again = await openTestVault({ "in/File.md": after });
    // A fresh vault over the written text must arrive at the same id and title without help from
    // the first one's memory.
    expect(again.data.index.getNoteMeta(id)).toMatchObject({ title: meta.title });
    expect(again.data.listBare()).toEqual([]);
  });
});

it("knows a note again that another program has saved without its id, unless that note is elsewhere by now", async () => {
  const { data, fs, text } = await openTestVault({ "A.md": "---\nid: a\ntitle: A\n---\nOne\n" });
  const write = async (path: string, content: string) => {
    // Goes past the data layer, as another program would, so the vault has to catch up before it
    // is asked anything.
    fs.put(path, content);
    await data._catchUpVault();
  };
  await write("A.md", "Two\n");
  // The header is gone, but the path still belonged to note `a`, so the id is written back.
  expect(await data.ensureId("bare:A.md")).toBe("a");
  expect(await text("A.md")).toMatch(/^id: a$.*Two/ms);
  await write("A.md", "Three\n");
  await write("B.md", "---\nid: a\ntitle: A\n---\nTwo\n");
  // Now `B.md` carries the id, and giving it to `A.md` again would make two notes of one.
  expect(await data.ensureId("bare:A.md")).not.toBe("a");
  await data.shutdown();
});

it("dates a file back to the first time it was seen, whoever has written it since", async () => {
  const first = await openTestVault({ "Old.md": "See [[Hub]]\n", "Hub.md": "---\nid: hub\ntitle: Hub\n---\n" });
  // Read before anything writes to the file, whose text names no date of its own.
  const created = new Date((await first.fs.stat("Old.md"))!.modifiedAt).toISOString();
  await first.data.rename("hub", "Road");
  // The rename has rewritten a link in a file without an id. From here its modification time no
  // longer tells its age.
  expect(await first.text("Old.md")).toBe("See [[Road]]\n");
  await first.data.moveVaultFile("Old.md", "in");
  await first.data.shutdown();
  // The index of another version of the application is made anew.
  const index = first.fs.texts()[INDEX_FILE]!;
  first.fs.put(INDEX_FILE, index.replace(/"version":\d+/, '"version":1'));
  const { data } = await openTestVault(first.fs.restart());
  await data.reviseNote("bare:in/Old.md", "manual", (body) => ({ body: `${body}More\n` }));
  const id = await data.ensureId("bare:in/Old.md");
  const note = await data.get(id);
  expect(note).toMatchObject({ created, content: "See [[Road]]\nMore\n" });
  // ISO times in UTC have a fixed width, so comparing them as strings compares the dates.
  expect(note!.updated! > created).toBe(true);
  await data.shutdown();
});

it("leaves a file its age that was saved as UTF-8 first", async () => {
  const { data, fs } = await openTestVault({ "Old.md": "" });
  const created = new Date((await fs.stat("Old.md"))!.modifiedAt).toISOString();
  // "caf" and the single byte 0xE9, which is "é" in Latin-1 but incomplete as UTF-8. The file has
  // to be converted before it can be read as text.
  await fs.write("Old.md", new Uint8Array([0x63, 0x61, 0x66, 0xe9]));
  await data.saveAsUtf8("Old.md");
  expect(await data.get(await data.ensureId("bare:Old.md"))).toMatchObject({ created, content: "café" });
});

it("changes a property in the headers of other programs, and nothing beside it", async () => {
  const toml = '+++\ntitle = "Sea"\nrating = 5 # of ten\ntags = ["a"]\n\n[params]\nrating = 1\n+++\nText';
  const changed = await adopt(toml, { rating: 8, tags: ["a", "b"], note: 'say "hi"\nthere' });
  // Reads what stands between the fences. A new `note` line below `[params]` would belong to that
  // table, and the match at the top level would fail.
  expect(parseToml(changed.after.split("+++")[1]!)).toMatchObject({
    title: "Sea",
    rating: 8,
    tags: ["a", "b"],
    note: 'say "hi"\nthere',
    params: { rating: 1 },
  });
  const json = '{\n  "draft": true,\n  "rating": 5,\n  "title": "Sea"\n}\nText';
  const { after } = await adopt(json, { rating: 8, draft: undefined as never });
  // Parsing wouldn't show the layout, so this holds the indentation, the place of `id` and the
  // missing comma after the last member.
  expect(after).toMatch(/^\{\n {2}"id": "id-1",\n.*\n {2}"rating": 8,\n {2}"title": "Sea"\n\}\nText$/s);
  expect(JSON.parse(after.slice(0, after.lastIndexOf("}") + 1))).toMatchObject({ rating: 8, title: "Sea" });
});

describe("any header that another program wrote", () => {
  // Each value follows the colon of its key directly, hence the space or line break it starts
  // with. The empty one reads as null.
  const values = [
    " 007",
    " 20210304153012345678",
    ' "a: b" # why',
    " 'it''s'",
    " >-\n  Folded text\n  and on\n",
    " |+\n  kept\n\n",
    " [a, 'b c', true, 0x0, 7]",
    " [\n  a,\n  b\n]",
    " {x: 1, y: [2]}",
    "\n  - a\n  - b: 1\n    c: 2",
    "\n- a # first\n- 'b'",
    "\n  en: Sea\n  de:\n    x: 1",
    " &name Jo",
    " *name",
    " A long text that\n  goes on below",
    ' "A long text\n  in quotes"',
    " !!str 5",
    " 2020-01-02",
    " ~",
    "",
  ];
  const keys = ["title", "tags", "created", '"updated"', "author", "og:title", "'due date'", "rating", "m", "<<x"];
  const entry = fc.tuple(fc.constantFrom(...keys), fc.constantFrom(...values), fc.constantFrom("", "# c\n", "\n"));
  // One entry for each key, since the parser refuses duplicates. The filter drops other impossible
  // mixtures, such as `*name` with no `&name` before it. The lead `# c\n`, the key `rating` and
  // the value ` 007` make `# c\nrating: 007`.
  const header = fc
    .uniqueArray(entry, { selector: ([key]) => key, minLength: 1 })
    .map((entries) => entries.map(([key, value, lead]) => `${lead}${key}:${value}`).join("\n"))
    .filter(isYaml);
  const changes = fc.constantFrom<Record<string, string | string[] | number>>(
    {},
    { rating: 8 },
    { author: "Max" },
    { tags: ["a", "false", "0x1F"] },
    { new: "two\nlines" },
  );

  it("means the same to it after adoption and a changed property", async () => {
    await fc.assert(
      fc.asyncProperty(header, changes, async (lines, changed) => {
        const before = `---\n${lines}\n---\nText`;
        const { after, id } = await adopt(before, changed);
        // Cuts off the opening fence, four characters with its line break, and puts back the break
        // that the split took. After ` |+` that break is part of the value.
        const read = parseYaml(`${after.split("\n---\n")[0]!.slice(4)}\n`) as Record<string, unknown>;
        const old = parseYaml(`${lines}\n`) as Record<string, unknown>;
        expect(String(read["id"])).toBe(id);
        for (const key of Object.keys(old)) {
          // Comparing pairs makes a failure name its key. `updated` may move with a write, and
          // changed keys are checked below.
          if (key !== "updated" && !(key in changed)) expect([key, read[key]]).toEqual([key, old[key]]);
        }
        // Text of several lines may come back with a line break at its end, which isn't held
        // against it.
        const plain = (value: unknown) => (typeof value === "string" ? value.trimEnd() : value);
        for (const key of Object.keys(changed)) expect(plain(read[key])).toEqual(changed[key]);
        // Called for the check inside it: with nothing changed, the old lines must all remain in
        // order.
        if (Object.keys(changed).length === 0) addedLines(before, after);
      }),
      { numRuns: 200, seed: 1 },
    );
  });

  function isYaml(text: string): boolean {
    try {
      parseYaml(text);
      return true;
    } catch {
      return false;
    }
  }
});

it("gives a file the same id on two devices, and never one that another note has", async () => {
  const files = { "A.md": "One\n", "B.md": "One\n", "Empty.md": "" };
  const [here, there] = [await openTestVault(files, { idOfFile }), await openTestVault(files, { idOfFile })];
  const id = await here.data.ensureId("bare:A.md");
  expect(await there.data.ensureId("bare:A.md")).toBe(id);
  // The same text under another name must not lead to the same id.
  expect(await here.data.ensureId("bare:B.md")).not.toBe(id);
  // An empty file falls back to the vault's counter. That it gets the first number shows that the
  // two before it didn't use the counter.
  expect(await here.data.ensureId("bare:Empty.md")).toBe("id-1");
  // Another file of the same name and text, while the note lies elsewhere.
  await here.data.moveVaultFile("A.md", "Old");
  here.fs.put("A.md", "One\n");
  await here.data._catchUpVault();
  // Name and text would lead to the first id again, but the moved note holds that, so the counter
  // steps in.
  expect(await here.data.ensureId("bare:A.md")).toBe("id-2");
});
