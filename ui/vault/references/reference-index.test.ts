/*
 * Tests the index against a vault in memory that records which files are read and what is stored,
 * and that can fail, change or switch workspace in the middle of a read. Most cases prepare an
 * index, change the vault, tell the index of it, and flush before they query, since a query
 * answers from the records at hand and doesn't wait for queued work. Reads are counted as closely
 * as answers: a right answer that needed an extra read fails too. A second index on the same vault
 * stands for the next start of the application.
 */
import { afterEach, describe, expect, it, vi } from "vitest";
import { sha256Hex } from "../../../shared/json/digest";
import { ReferenceIndex } from "./reference-index";
import { TestVault } from "./test-vault";

const PICTURE = { kind: "path", path: "img/a.png" } as const;

function referrers(index: ReferenceIndex, target: Parameters<ReferenceIndex["query"]>[0][number] = PICTURE): string[] {
  return index.query([target]).rows.map(({ source }) => source.path);
}

/** What a scan tells of a file. */
function seen(vault: TestVault, path: string, withBytes = false) {
  // These texts are ASCII, so their length in characters is also their size in bytes.
  const text = vault.files.get(path)!;
  // Without bytes this is false, and spreading false adds no fields. The index then has only size
  // and time to compare with its record.
  const bytes = withBytes && { bytes: new TextEncoder().encode(text), contentHash: sha256Hex(text) };
  return { path, size: text.length, modifiedAt: vault.times.get(path)!, ...bytes };
}

describe("the index of references", () => {
  afterEach(() => void vi.useRealTimers());

  it("reads each source once, and none at the next start", async () => {
    const vault = new TestVault({ "n.md": "![](img/a.png)", "m.md": "", "img/a.png": "" });
    const first = new ReferenceIndex(vault);
    await first.ensurePrepared();
    expect(referrers(first)).toEqual(["n.md"]);
    expect(vault.reads).toEqual(["n.md", "m.md"]);
    // The picture can't refer to anything, so two of the three files are sources. Coverage stays
    // unknown because no scan has reported.
    expect(first.status()).toMatchObject({ state: "ready", coverage: "unknown", indexedSources: 2 });

    vault.reads = [];
    const second = new ReferenceIndex(vault);
    await second.ensurePrepared();
    expect([referrers(second), vault.reads]).toEqual([["n.md"], []]);

    // Changed between two starts without a call to the index, so the third one has to find out
    // from the file itself that the stored record is old.
    vault.write("m.md", "[](img/a.png)");
    const third = new ReferenceIndex(vault);
    await third.ensurePrepared();
    expect([referrers(third), vault.reads]).toEqual([["n.md", "m.md"], ["m.md"]]);
  });

  it("takes a file's later text when it changes while it is read", async () => {
    const vault = new TestVault({ "n.md": "old", "img/a.png": "" });
    const index = new ReferenceIndex(vault);
    vault.whileReading = () => {
      // Cleared first, or the second read would change the file again. The invalidation gives n.md
      // a new serial, so the reading under way counts as outdated, is dropped, and the path stays
      // queued for another round.
      vault.whileReading = null;
      vault.write("n.md", "![](img/a.png)");
      index.invalidate("n.md");
    };
    await index.ensurePrepared();
    expect(referrers(index)).toEqual(["n.md"]);
    expect(vault.reads).toEqual(["n.md", "n.md"]);
  });

  it("keeps what it knows of a file that can't be read, and says so until it can", async () => {
    const vault = new TestVault({ "n.md": "![](img/a.png)", "img/a.png": "" });
    const index = new ReferenceIndex(vault);
    await index.ensurePrepared();
    vault.unreadable.add("n.md");
    index.invalidate("n.md");
    await index.flush();
    expect(referrers(index)).toEqual(["n.md"]);
    expect(index.status().state).toBe("incomplete");
    expect(index.diagnostics()).toMatchObject([{ source: { path: "n.md" }, reason: "unreadable" }]);
    // A source that failed leaves the queue, yet it is kept in the saved progress, so that the
    // next start tries it again.
    expect(vault.storedProgress).toEqual(["n.md"]);
    vault.unreadable.clear();
    index.invalidate("n.md");
    await index.flush();
    expect([index.status().state, vault.storedProgress]).toEqual(["ready", []]);
  });

  it("knows after a scan that a file isn't there that its disk didn't give before", async () => {
    const vault = new TestVault({ "n.md": "" });
    const index = new ReferenceIndex(vault);
    // A failed look isn't an absence: only null means that there is no file. So n.canvas.json,
    // which the note might have beside it, is queued like a real source and fails there as well.
    const metadata = vi.spyOn(vault, "sourceMetadata").mockRejectedValue(new Error("The disk failed."));
    await index.ensurePrepared();
    expect(index.diagnostics()).toMatchObject([{ source: { path: "n.md" } }, { source: { path: "n.canvas.json" } }]);
    metadata.mockRestore();
    await index.observe(seen(vault, "n.md"));
    // The scope takes in all paths, and n.canvas.json is among the failed ones but not among those
    // seen. It is therefore invalidated, and the next preparation can settle that it is absent.
    await index.completeObservedScope(new Set(["n.md"]), () => true);
    await index.ensurePrepared();
    expect(index.diagnostics()).toEqual([]);
  });

  it("looks links up anew without reading, but never trusts a text that is out of date", async () => {
    const vault = new TestVault({ "n.md": "![[a.png]]" });
    const index = new ReferenceIndex(vault);
    await index.ensurePrepared();
    vault.reads = [];
    vault.files.set("img/a.png", "");
    // The record of n.md is covered and not queued, so it may be resolved again from what is
    // known, without a read.
    for (const path of index.index.dependingOnPath("img/a.png")) index.invalidateResolution(path);
    await index.flush();
    expect([referrers(index), vault.reads]).toEqual([["n.md"], []]);

    vault.write("n.md", "nothing");
    index.invalidate("n.md");
    // Comes second on purpose. The path is already queued for a full read, and the weaker request
    // mustn't turn that into a mere new look at its links, which would keep the old picture.
    index.invalidateResolution("n.md");
    await index.flush();
    expect(referrers(index)).toEqual([]);
  });

  it("looks up anew only the notes whose properties a new definition concerns", async () => {
    const vault = new TestVault({ "n.md": "---\ncover: img/a.png\n---\n", "m.md": "[[n]]", "img/a.png": "" });
    const index = new ReferenceIndex(vault);
    await index.ensurePrepared();
    vault.reads = [];
    // Each queued source is asked whether a view has it open before it is read. The recorded calls
    // thus tell which notes were gone through, even where no file was read.
    const asked = vi.spyOn(vault, "hasLiveSource");
    // As an image the property is a reference, as a list it no longer is. The second round shows
    // that a note is also found when it is about to lose a reference.
    for (const [type, expected] of [
      ["image", ["n.md"]],
      ["list", []],
    ] as const) {
      vault.definitions = { cover: { type } };
      index.invalidatePreparation("properties");
      // No path is queued yet. A definition that waits to be applied counts as work by itself.
      expect(index.status().state).toBe("indexing");
      await index.flush();
      expect(referrers(index)).toEqual(expected);
    }
    expect([new Set(asked.mock.calls.map(([{ path }]) => path)), vault.reads]).toEqual([new Set(["n.md"]), []]);
  });

  it("knows a note that a scan found while it was open, also once it is closed", async () => {
    const vault = new TestVault({ "n.md": "![](img/a.png)", "img/a.png": "" });
    const path = "new.md";
    const index = new ReferenceIndex(vault);
    await index.ensurePrepared();
    vault.write(path, "![](img/a.png)");
    const asked = vi.spyOn(vault, "hasLiveSource").mockReturnValue(true);
    await index.observe(seen(vault, path, true));
    // The view closes before the index has read anything from it. The note is still found, because
    // observing an unknown source with an open view queues it at once.
    asked.mockRestore();
    index.leaveClosedViews();
    await index.flush();
    expect(referrers(index)).toEqual(["n.md", path]);
  });

  it("follows a scan: bytes are analysed at once, known files are left, unseen ones are looked for", async () => {
    const vault = new TestVault({ "n.md": "![](img/a.png)", "gone.md": "![](img/a.png)", "img/a.png": "" });
    const index = new ReferenceIndex(vault);
    await index.load();
    index.beginDiscovery();
    for (const path of ["n.md", "gone.md", "img/a.png"]) await index.observe(seen(vault, path, true));
    // The index isn't prepared yet, so this also settles that the seen notes have no canvas file
    // beside them. The references themselves come from the observed bytes, which is why nothing is
    // read.
    await index.completeObservedScope(new Set(vault.files.keys()), () => true);
    await index.ensurePrepared();
    index.markDiscoveryCovered();
    expect([referrers(index), vault.reads]).toEqual([["n.md", "gone.md"], []]);
    expect(index.status()).toMatchObject({ state: "ready", coverage: "covered" });

    vault.files.delete("gone.md");
    await index.observe(seen(vault, "n.md"));
    // The scan doesn't list gone.md, so it is invalidated, found missing, and dropped from the
    // store too. The unchanged n.md was confirmed by its size and time alone.
    await index.completeObservedScope(new Set(["n.md", "img/a.png"]), () => true);
    await index.ensurePrepared();
    expect([referrers(index), vault.reads, vault.stored.has("gone.md")]).toEqual([["n.md"], [], false]);
  });

  it("saves nothing of an open view as if it were the file", async () => {
    const vault = new TestVault({ "n.md": "typed, not saved" });
    vault.live.add("n.md");
    await new ReferenceIndex(vault).ensurePrepared();
    // Without a size the stored record can't pass for the state of the file, so the next start
    // reads it once the view is closed.
    expect(vault.stored.get("n.md")).not.toHaveProperty("sourceSize");
    vault.live.clear();
    vault.reads = [];
    await new ReferenceIndex(vault).ensurePrepared();
    expect(vault.reads).toEqual(["n.md"]);
  });

  it("goes on for one caller when another gives up, and ends for all with the workspace", async () => {
    const vault = new TestVault({ "n.md": "", "m.md": "" });
    const index = new ReferenceIndex(vault);
    const abort = new AbortController();
    vault.whileReading = () => abort.abort();
    // The order matters: the first call starts the shared run with its own signal, and the second
    // joins it. When the run is aborted, the second caller sees that its own signal isn't, and
    // starts a run of its own.
    const impatient = index.ensurePrepared({ signal: abort.signal });
    const patient = index.ensurePrepared();
    await expect(impatient).rejects.toThrow("cancelled");
    await patient;
    expect(index.status().state).toBe("ready");

    // The workspace changes during the read, so the drain ends as cancelled. Such an end isn't
    // kept as a failure.
    vault.whileReading = () => {
      vault.workspace += 1;
    };
    index.invalidate("n.md");
    await expect(index.flush()).rejects.toMatchObject({ name: "AbortError" });
    index.reset();
    expect(index.status()).toMatchObject({ state: "unprepared", indexedSources: 0, pendingSources: 0 });
  });

  it("begins anew when it is reset in the middle of its work", async () => {
    const vault = new TestVault({ "n.md": "![](img/a.png)", "m.md": "", "img/a.png": "" });
    const index = new ReferenceIndex(vault);
    vault.whileReading = (path) => {
      // Resets once, while m.md is read, and what was found of n.md until then is lost. The
      // preparation notices the reset when its flush is done and goes through all sources again.
      if (path !== "m.md") return;
      vault.whileReading = null;
      index.reset();
    };
    await index.ensurePrepared();
    expect([referrers(index), index.status().state]).toEqual([["n.md"], "ready"]);
  });

  it("tells of a save that failed, and saves again after the next change", async () => {
    const vault = new TestVault({ "n.md": "" });
    const index = new ReferenceIndex(vault);
    const save = vi.spyOn(vault, "save").mockRejectedValueOnce(new Error("The disk is full."));
    await expect(index.ensurePrepared()).rejects.toThrow("The disk is full.");
    expect(index.status().state).toBe("incomplete");
    // The failure is kept and would be thrown again by the next call. A change clears it, so this
    // preparation really runs and saves a second time.
    index.invalidate("n.md");
    await index.ensurePrepared();
    expect([index.status().state, ...vault.stored.keys()]).toEqual(["ready", "n.md"]);
    expect(save).toHaveBeenCalledTimes(2);
  });

  it("works in the background until nothing waits", async () => {
    // Only the timers are faked. Promises and microtasks, through which listeners are told, go on
    // as usual.
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    const vault = new TestVault({ "n.md": "![](img/a.png)", "img/a.png": "" });
    const index = new ReferenceIndex(vault);
    const isReady = new Promise<void>((resolve) => {
      index.subscribe(() => index.status().state === "ready" && resolve());
    });
    index.startBackground();
    // Must be at least BACKGROUND_DELAY_MS, or the work doesn't begin and the promise below stays
    // open.
    vi.advanceTimersByTime(100);
    await isReady;
    expect(referrers(index)).toEqual(["n.md"]);
    index.stopBackground();
  });
});

describe("the lines of references", () => {
  const text = `---\nid: n\n---\n[one](img/a.png)\n\n\`\`\`\n![](img/a.png)\n\`\`\`\n${"x".repeat(300)} ![two](img/a.png) ![](img/a.png)\n`;

  async function prepared() {
    const vault = new TestVault({ "n.md": text, "img/a.png": "" });
    const index = new ReferenceIndex(vault);
    await index.ensurePrepared();
    return { vault, index };
  }

  it("count from the beginning of the body, in pages", async () => {
    const { index } = await prepared();
    const lines = async (options?: Parameters<ReferenceIndex["occurrences"]>[2]) =>
      (await index.occurrences("n.md", PICTURE, options)).map(({ line, text }) => [line, text.length]);
    // The first text is the whole link, 16 characters. The last two share a line of more than 300
    // characters, which is cut to 240.
    expect(await lines()).toEqual([
      [1, 16],
      [6, 240],
      [6, 240],
    ]);
    expect(await lines({ offset: 1, limit: 0 })).toEqual([[6, 240]]);
    expect(await lines({ kind: "markdown-link" })).toEqual([[1, 16]]);
  });

  it("are not told when the note changes while it is read", async () => {
    const { vault, index } = await prepared();
    // The copy has equal fields but is another object, put in place while the text is being read.
    // Occurrences found in that text are then dropped, not told with a record they may not belong
    // to.
    vault.whileReading = () => index.replace({ ...index.index.get("n.md")! });
    expect(await index.occurrences("n.md", PICTURE)).toEqual([]);
  });
});

describe("what a card of a canvas shows", () => {
  const card = (blockId: string, mode = "paragraph") => ({
    type: "block-card",
    props: { mode, target: { kind: "block", id: "n.md", blockId } },
  });
  // One card for each outcome, in the order of the results below: a paragraph that exists, the
  // same paragraph asked for as a section, a block that isn't there, and a card for the whole
  // note, which has no text of its own.
  const nodes = [
    { id: "1", ...card("block-001") },
    { id: "2", ...card("block-001", "section") },
    { id: "3", ...card("gone-0001") },
    { id: "4", type: "item-card", props: { target: { kind: "meta", id: "n.md" } } },
  ];

  it("is the paragraph as it is now, or the reason why there is none", async () => {
    const vault = new TestVault({
      "n.md": "Hello there <!--^=block-001-->\n",
      "c.md": "",
      "c.canvas.json": JSON.stringify({ nodes }),
    });
    const index = new ReferenceIndex(vault);
    await index.ensurePrepared();
    const details = await Promise.all(
      index.query([{ kind: "note", id: "n.md" }]).rows.map((row) => index.canvasDetail(row)),
    );
    expect(details).toEqual([
      { state: "ready", text: "Hello there", card: { type: "paragraph", blockId: "block-001" } },
      { state: "unavailable", reason: "anchor-not-heading" },
      { state: "unavailable", reason: "missing-anchor" },
      { state: "ready", text: "", card: { type: "file" } },
    ]);
  });
});

it("leaves nothing to do for the next start when progress was saved in the middle of this one", async () => {
  const vault = new TestVault({ "A.md": "[[B]]", "B.md": "" });
  await new ReferenceIndex(vault).ensurePrepared();
  const index = new ReferenceIndex(vault);
  const look = vault.sourceMetadata.bind(vault);
  let saving: Promise<void> | null = null;
  vault.sourceMetadata = async (source) => {
    // The first look at a file starts the save and the later ones wait for the same one, so
    // progress is written once while sources are still being gone through.
    saving ??= index.persistProgress();
    await saving;
    return look(source);
  };
  await index.ensurePrepared();
  expect(vault.storedProgress).toEqual([]);
});

it("saves what is unfinished now, and doesn't run after an analysis that goes on", async () => {
  const names = Array.from({ length: 20 }, (_, number) => `${number}.md`);
  const vault = new TestVault(Object.fromEntries(names.map((name) => [name, ""])));
  const index = new ReferenceIndex(vault);
  await index.ensurePrepared();
  const save = vault.saveProgress;
  // Each save of progress queues another note, as an analysis that goes on would. A flush that
  // repeated until nothing new waited would go through all 20 names.
  vault.saveProgress = async (pending) => {
    await save(pending);
    const next = names.shift();
    if (next) index.invalidate(next);
  };
  index.invalidate(names.shift()!);
  await index.flushPersistedProgress();
  // Only 0.md was queued when the save began. 1.md came after it and is left for a later save.
  expect(vault.storedProgress).toEqual(["0.md"]);
});
