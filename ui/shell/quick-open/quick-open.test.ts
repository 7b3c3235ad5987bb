// @vitest-environment happy-dom
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { queryTerms, TitleEntries } from "../../search/title-entries";
import type { VaultIndexChangeEvent } from "../../vault/index/changes";
import type { NoteMeta } from "../../vault/index/records";
import { isSearchQuery, matchesCommand, type QuickOpenEntry } from "./entries";
import { initQuickOpen, type QuickOpenPorts } from "./quick-open";
import { recentEntries } from "./recent-entries";
import { type QuickOpenVault, VaultEntries } from "./vault-entries";

/**
 * The file name follows from the title, so a test that needs the two to differ must override it.
 */
const note = (id: string, title: string, subdir = "", lastModified = 1): NoteMeta => {
  return { id, title, subdir, type: "note", filename: `${title}.md`, lastModified };
};
const event = (changes: VaultIndexChangeEvent["changes"]): VaultIndexChangeEvent => ({
  paths: [],
  affectedTypes: [],
  changes,
  files: [],
  assetIndexChanged: false,
  indexChanged: true,
  folderStructureChanged: false,
  fullReset: false,
});

/**
 * A vault in memory with a real VaultEntries on top. The notes array is read again at each
 * listFiles call, so a test changes the array first and then tells of the change.
 */
function openVault(notes: NoteMeta[], onArrival = () => {}) {
  let tell = (_: VaultIndexChangeEvent) => {};
  let tellOfViews = () => {};
  let views: readonly string[] = ["Reading list"];
  const vault: QuickOpenVault = {
    // One more note is always there, which is why "Loose" turns up in lists whose test never made
    // it.
    listFiles: () => [...notes, note("bare:in/Loose.md", "Loose", "in")],
    onVaultChange: (listener) => {
      tell = listener;
      return () => {};
    },
    listFolderTree: async () => {
      const folder = (path: string, ...children: object[]) => ({
        name: path.split("/").at(-1)!,
        path,
        children,
        files: [],
      });
      // The hidden folder has a child, so the tree also holds a folder whose own name lacks the
      // dot.
      return folder("", folder(".git", folder(".git/x")), folder("Home", folder("Home/Garden"))) as never;
    },
    // All views share one id. A new name therefore looks like a renamed view, not like a second
    // one.
    listSavedViews: async () => views.map((name) => ({ id: "v", name })),
    onSavedViewsChange: (listener) => {
      tellOfViews = listener;
      return () => {};
    },
    listAssets: async () => [{ path: "Plan.PDF", subdir: "", filename: "Plan.PDF" }],
  };
  let arrivals = 0;
  let arrived = () => {};
  const arrival = new Promise<void>((resolve) => {
    // The stub has three lists that come as promises: folders, Saved Views and assets. The promise
    // resolves at the third call exactly; later calls only count on.
    arrived = () => ++arrivals === 3 && resolve();
  });
  const entries = new VaultEntries(
    vault,
    undefined,
    () => {
      // Counted before the test's own callback, so that an error thrown there can't keep the
      // arrival from resolving.
      arrived();
      onArrival();
    },
    () => () => {},
  );
  // Rows are given out one at a time by index, so the titles are collected through length and
  // at().
  const titles = (query = "") => {
    const rows = entries.refresh().match(queryTerms(query));
    return Array.from({ length: rows.length }, (_, at) => rows.at(at)?.title);
  };
  return {
    entries,
    titles,
    arrival,
    tell: (changes: VaultIndexChangeEvent["changes"]) => tell(event(changes)),
    // The names change before the listener is told, because the listener leads to a new call of
    // listSavedViews.
    keepViews(...names: string[]) {
      views = names;
      tellOfViews();
    },
  };
}

/**
 * Enough notes that a part of them is still unread after the start, with the numbers 0 to 8999 in
 * the titles.
 */
const MANY = Array.from({ length: 9_000 }, (_, index) => note(`${index}`, `Note ${index}`));

describe("what a title finds", () => {
  it("reads the rest of a large vault in slices for whoever types, and nothing twice", async () => {
    const { entries, titles } = openVault(MANY);
    await entries.readRest();
    // Null means that nothing is left to read; the overlay takes it as leave to fill its list at
    // once.
    expect(entries.readRest()).toBeNull();
    expect(titles("note 8999")).toEqual(["Note 8999"]);
  });

  it("lists short titles first, then by name, and finds words in any order without their accents", async () => {
    const { titles, arrival } = openVault([
      note("1", "Planning"),
      note("2", "plan"),
      note("3", "Über Pläne"),
      note("4", "Plan"),
    ]);
    await arrival;
    // Sorted by length: 4, 4, 8, 8 and 10 letters. "Plan.PDF" and "Planning" are equally long, so
    // the name decides between them.
    expect(titles("plan")).toEqual(["plan", "Plan", "Plan.PDF", "Planning", "Über Pläne"]);
    expect(titles("pla uber")).toEqual(["Über Pläne"]);
  });

  it("offers folders, but no hidden ones, and looks into the folders only for a slash", async () => {
    const { titles, arrival } = openVault([note("1", "Roses", "Home/Garden")]);
    await arrival;
    // "Roses" lies in Home/Garden, yet a plain word is held against titles only. With the slash
    // its folder counts too, and the folder Garden itself drops out.
    expect(titles("garden")).toEqual(["Garden"]);
    expect(titles("garden/")).toEqual(["Roses"]);
    expect(titles("git")).toEqual([]);
  });

  it("finds Saved Views by the names that they have now", async () => {
    const { titles, arrival, keepViews } = openVault([]);
    await arrival;
    expect(titles("reading")).toEqual(["Reading list"]);
    keepViews("Books");
    // The views are listed again through a promise, so the new name can't be there right after the
    // call.
    await expect.poll(() => titles("books")).toEqual(["Books"]);
    expect(titles("reading")).toEqual([]);
  });

  it("follows the vault", () => {
    const notes = [note("1", "One"), note("2", "Two")];
    const { titles, tell } = openVault(notes);
    // Nothing is awaited here, so the folders, views and assets haven't come yet and the last list
    // holds notes alone.
    expect(titles()).toContain("One");
    notes[0] = note("1", "Renamed");
    tell([{ kind: "updated", id: "1", meta: notes[0] }]);
    notes.pop();
    tell([{ kind: "deleted", id: "2", meta: null }]);
    expect(titles()).toEqual(["Loose", "Renamed"]);
  });

  it("tells commands and searches from titles", () => {
    const command = { title: "Move the current note to another folder" };
    // "fold mo" fits because "folder" and "move" begin so. "ove" only stands inside a word, and
    // ":" and the empty text leave no word at all, which must not match everything.
    const queries = ["move note", "fold mo", "move: note", "ove", ":", ""];
    const matching = queries.filter((query) => matchesCommand(command, queryTerms(query)));
    expect(matching).toEqual(["move note", "fold mo", "move: note"]);
    const searches = ["type:task", '"two words"', "a OR b", "-tag:x"];
    // Each comes close to a query: a colon before "//", a name that starts with a digit, an "or"
    // in small letters, and a colon followed by a space.
    const titles = ["Plan B", "https://a.b", "12:30 lunch", "this or that", "Note: x"];
    expect(searches.filter((query) => !isSearchQuery(query))).toEqual([]);
    expect(titles.filter(isSearchQuery)).toEqual([]);
  });
});

describe("Quick Open", () => {
  // Sent from whatever has the focus and bubbling up, as a real key press would, so it reaches the
  // overlay's key layer only while the focus is within its reach.
  const press = (key: string, init: KeyboardEventInit = {}) =>
    document.activeElement!.dispatchEvent(
      new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true, ...init }),
    );
  // Setting the value alone fires nothing; the event is what makes the overlay build its list, and
  // it does so before this returns.
  const type = (text: string) => {
    const input = document.querySelector<HTMLInputElement>("#quick-open-input")!;
    input.value = text;
    input.dispatchEvent(new Event("input"));
  };
  const shown = () => [...document.querySelectorAll(".qo-title, .qo-empty")].map((row) => row.textContent);
  // It has no id, so rows are told apart by the title here.
  const command: QuickOpenEntry = { title: "New note", type: "command", target: { kind: "command", run() {} } };

  const start = (more: Partial<QuickOpenPorts> = {}) => {
    const vault = openVault([note("1", "Plan", "", 5), note("2", "Notebook", "", 9), note("3", "Gone", "", 7)]);
    // The id "missing" has no note behind it, and the lookup below gives null for it, so it must
    // not become a row.
    const recent = ["2", "missing"].map((noteId, at) => {
      const params = { noteId };
      return {
        key: noteId,
        pageId: "notes" as const,
        params,
        type: "note",
        title: "",
        subdir: "",
        filename: "",
        openedAt: at,
      };
    });
    const run = vi.fn();
    const quickOpen = initQuickOpen({
      vaultEntries: () => vault.entries,
      commands: () => [command],
      recentEntries: () => recentEntries(recent, (id) => (id === "2" ? note("2", "Notebook") : null)),
      openSearch: vi.fn(),
      canOpenSearch: () => true,
      run,
      isToggleKey: ({ key, ctrlKey }) => key === "k" && ctrlKey,
      ...more,
    });
    quickOpen.open();
    return { run, quickOpen };
  };

  beforeEach(() => {
    // The text search waits 200 ms after the last letter. With fake timers a test steps over that
    // wait at will.
    vi.useFakeTimers();
    document.body.replaceChildren();
  });
  afterEach(() => {
    // Closes a list that the test left open, which gives back its key layer and clears its timer.
    // If it is closed already, nothing happens.
    press("Escape");
    vi.useRealTimers();
  });

  it("offers what was opened last before anything else, each once, and commands before notes", () => {
    start();
    // "Notebook" was opened last and isn't repeated. The others follow by their time of change:
    // Gone 7, Plan 5, Loose 1.
    expect(shown()).toEqual(["Notebook", "Gone", "Plan", "Loose"]);
    type("note");
    expect(shown()).toEqual(["New note", "Notebook"]);
    type("nothing like it");
    expect(shown()).toEqual(["No results"]);
  });

  it("tells what a note is by its own type", () => {
    // The record's own type stays "note"; only the custom field says "book", and that is the one
    // to show.
    const book = { ...note("1", "Tides"), custom: { type: "book" } };
    const { entries } = openVault([book]);
    start({ vaultEntries: () => entries, recentEntries: () => [] });
    const labels = () => [...document.querySelectorAll(".qo-type")].map((label) => label.textContent);
    expect(labels()).toContain("book");
    type("tides");
    expect(labels()).toEqual(["book"]);
  });

  it("lists commands of that name before those that only have to do with it", () => {
    // Only the keywords of this one hold "import". It is handed over first, so the expected order
    // can come only from the sorting.
    const general = { ...command, title: "Settings: General", keywords: "import" };
    start({ commands: () => [general, { ...command, title: "Settings: Import routines" }] });
    type("settings import");
    expect(shown()).toEqual(["Settings: Import routines", "Settings: General"]);
  });

  it("takes a whole name for that note, though a command stands before it", () => {
    const { entries } = openVault([note("9", "New"), note("10", "Newest")]);
    const { run } = start({ vaultEntries: () => entries });
    type("new");
    // Row 0 is the command, but row 1 bears exactly the typed name, so Enter takes row 1.
    expect(shown()).toEqual(["New note", "New", "Newest"]);
    press("Enter");
    expect(run).toHaveBeenCalledWith(expect.objectContaining({ title: "New" }));
  });

  it.each([
    ["[[Rich]]", "Rich"],
    ["[[Rich#Costs|the costs]]", "Rich"],
    ["Home/Garden/Roses.md", "All my roses"],
    ["Home › Garden", "Garden"],
    ["this / that", "This / that"],
  ])("takes %s for what is shown so elsewhere", async (text, title) => {
    // Title and file name differ, so the path in the table can lead here only through the file
    // name.
    const roses = { ...note("11", "All my roses", "Home/Garden"), filename: "Roses.md" };
    const { entries, arrival } = openVault([
      note("9", "Rich"),
      note("10", "Ox", "Home/Garden"),
      roses,
      note("12", "Roses old", "Home/Garden"),
      note("13", "This / that"),
    ]);
    // The case with the folder needs the folder tree, which comes through a promise.
    await arrival;
    const { run } = start({ vaultEntries: () => entries });
    type(text);
    press("Enter");
    expect(run).toHaveBeenCalledWith(expect.objectContaining({ title }));
  });

  it("takes a page's name for the page, though a folder has it too", async () => {
    const { entries, arrival } = openVault([note("9", "Garden party")]);
    await arrival;
    const page: QuickOpenEntry = { ...command, title: "Garden", isPage: true };
    const { run } = start({
      vaultEntries: () => entries,
      commands: () => [{ ...command, title: "Garden tour" }, page],
    });
    type("garden");
    // The rows are two commands, the folder and the note. Page and folder both bear the name, at 1
    // and 2, and the page goes first; "Garden tour" is no exact match.
    expect(shown()).toEqual(["Garden tour", "Garden", "Garden", "Garden party"]);
    press("Enter");
    expect(run).toHaveBeenCalledWith(page);
  });

  it("takes in notes that come while it is open, and keeps the row that somebody has gone to", async () => {
    const notes = [note("1", "Plan"), note("2", "Plans")];
    // The callback uses quickOpen, which the next line declares. That works only because nothing
    // calls it before then.
    const vault = openVault(notes, () => quickOpen.refresh());
    const { run, quickOpen } = start({ vaultEntries: () => vault.entries });
    await vi.advanceTimersByTimeAsync(0);
    type("plan");
    // Goes from "Plan" at 0 to "Plans" at 1 and marks the list as browsed, without which a refresh
    // would go back to the best match.
    press("ArrowDown");
    notes.push(note("3", "A Plan"), note("4", "My Plan"));
    vault.tell(notes.slice(2).map((meta) => ({ kind: "created", id: meta.id, meta })));
    await vi.advanceTimersByTimeAsync(200);
    expect(shown()).toEqual(["Plan", "Plans", "A Plan", "My Plan", "Plan.PDF"]);
    // A second "Plan" moves "Plans" from 1 to 2. Enter must follow the row, not the number.
    notes.unshift(note("5", "Plan"));
    vault.tell([{ kind: "created", id: "5", meta: notes[0]! }]);
    await vi.advanceTimersByTimeAsync(200);
    press("Enter");
    expect(run).toHaveBeenCalledWith(expect.objectContaining({ title: "Plans" }));
  });

  it("says that a search failed", async () => {
    start({ searchVault: () => Promise.reject(new Error("The index is locked.")) });
    type("harbour");
    await vi.advanceTimersByTimeAsync(200);
    // After a failure the titles are searched instead. The message appears only because no title
    // holds the word either.
    expect(shown()).toEqual(["The search failed: The index is locked."]);
  });

  it("is worked by keys alone, and stops at both ends of the list", () => {
    const { run } = start();
    press("ArrowUp");
    // Nine steps are more than the four rows. A list that went round would be at 3 after the
    // ArrowUp and end at (3 + 9) % 4 = 0, on "Notebook".
    for (let step = 0; step < 9; step++) press("ArrowDown");
    press("Enter");
    expect(run).toHaveBeenCalledWith(expect.objectContaining({ title: "Loose" }));
    expect(document.querySelector<HTMLElement>("#quick-open-overlay")!.hidden).toBe(true);
  });

  it("drops the answer to a search that was typed over", async () => {
    const answers: ((entries: QuickOpenEntry[]) => void)[] = [];
    const searchVault = vi.fn(() => new Promise<QuickOpenEntry[]>((resolve) => answers.push(resolve)));
    start({ searchVault });
    type("type:t");
    type("type:task");
    await vi.advanceTimersByTimeAsync(200);
    // The second text clears the timer of the first, so only one search ever starts.
    expect(searchVault.mock.calls).toEqual([["type:task", 20]]);
    expect(shown()).toEqual(["Searching…"]);
    type("plan");
    // The answer comes when the input already holds another text, and the overlay compares the two
    // before it shows anything.
    answers[0]!([{ title: "Late", type: "task", target: { kind: "note", noteId: "9" } }]);
    await vi.advanceTimersByTimeAsync(0);
    expect(shown()).toEqual(["Plan", "Plan.PDF"]);
  });

  it("looks into the texts for what no name holds, and keeps what it found there", async () => {
    const found: QuickOpenEntry = { title: "Walk", type: "note", target: { kind: "note", noteId: "1" } };
    const searchVault = vi.fn(async () => [found]);
    const { quickOpen } = start({ searchVault });
    type("harbour");
    await vi.advanceTimersByTimeAsync(200);
    // No title fits, but the list has a row from the texts, so the refresh leaves it alone and
    // starts no second search.
    quickOpen.refresh();
    expect(shown()).toEqual(["Walk"]);
    type("plan");
    await vi.advanceTimersByTimeAsync(200);
    expect(shown()).toEqual(["Plan", "Plan.PDF"]);
    expect(searchVault).toHaveBeenCalledOnce();
  });

  it.each([
    ["a query", "plan type:task", () => {}, ["Walk"]],
    ["a word that no name holds", "harbour", () => {}, ["Walk"]],
    ["a text that is typed on", "harbour", () => type("harbours"), []],
    ["a list that is closed", "harbour", () => press("Escape"), []],
  ])("keeps an early Enter for the best match, never an earlier row: %s", async (_, query, goOn, opened) => {
    const found: QuickOpenEntry = { title: "Walk", type: "note", target: { kind: "note", noteId: "1" } };
    const { run } = start({ searchVault: async () => [found] });
    // Puts "Plan" into the list first, so there is an earlier row that Enter could open by
    // mistake.
    type("plan");
    type(query);
    press("Enter");
    // The second Enter must not open the note twice; both only set the same flag.
    press("Enter");
    goOn();
    await vi.advanceTimersByTimeAsync(200);
    expect(run.mock.calls.map(([{ title }]) => title)).toEqual(opened);
  });

  it("keeps an Enter that comes before the vault does, and drops the search that found nothing", async () => {
    const answers: ((entries: QuickOpenEntry[]) => void)[] = [];
    const searchVault = () => new Promise<QuickOpenEntry[]>((resolve) => answers.push(resolve));
    let entries: VaultEntries | null = null;
    const { run, quickOpen } = start({ searchVault, vaultEntries: () => entries });
    type("plan");
    await vi.advanceTimersByTimeAsync(200);
    answers[0]!([]);
    await vi.advanceTimersByTimeAsync(0);
    expect(shown()).toEqual(["No results"]);
    // The list is empty and there is no vault yet, so the Enter is kept instead of being lost. The
    // refresh then starts the second search.
    press("Enter");
    quickOpen.refresh();
    await vi.advanceTimersByTimeAsync(200);
    entries = openVault([note("1", "Plan")]).entries;
    quickOpen.refresh();
    expect(run).toHaveBeenCalledWith(expect.objectContaining({ title: "Plan" }));

    quickOpen.open();
    type("plan");
    // The text is "plan" again and the list is open, so only the count tells this answer apart: it
    // belongs to search 2, and the refresh that found the note raised the count to 3.
    answers[1]!([]);
    await vi.advanceTimersByTimeAsync(0);
    expect(shown()[0]).toBe("Plan");
  });

  it("shows marked excerpts as text", async () => {
    const excerpt = "a <mark>hit</mark> and <img src=x>";
    start({ searchVault: async () => [{ title: "A", type: "note", excerpt, target: { kind: "note", noteId: "1" } }] });
    type("type:note");
    await vi.advanceTimersByTimeAsync(200);
    // Only the mark becomes an element. The other tag comes from a note's text and has to stay
    // text.
    expect(document.querySelector(".qo-excerpt")!.innerHTML).toBe("a <mark>hit</mark> and &lt;img src=x&gt;");
  });
});

it("finds the same whether a text was typed letter by letter or at once", () => {
  const entries = new TitleEntries<QuickOpenEntry>();
  const put = (id: string, title: string, subdir = "") =>
    entries.put(id, { id, title, subdir, type: "note", target: { kind: "note", noteId: id } });
  // The Greek title is there for its sigma: in lower case "ΟΔΟΣ" ends in "ς", but in "ΟΔΟΣΑ" the
  // same letter becomes "σ". So the shorter text, once in lower case, doesn't begin the longer
  // one.
  for (const [at, title] of ["Garden", "Plan", "Garden plan", "Planks", "ΟΔΟΣΑ"].entries())
    put(`n${at}`, title, "Home");
  const found = (text: string, list: TitleEntries<QuickOpenEntry>) => {
    const rows = list.match(queryTerms(text));
    return Array.from({ length: rows.length }, (_, at) => rows.at(at)?.title);
  };
  // A new list with the same entries has seen no earlier text, so its answer is the measure for
  // the list that has been asked letter by letter.
  const fresh = (text: string) => {
    const others = new TitleEntries<QuickOpenEntry>();
    for (const key of entries.keys()) others.put(key, entries.get(key)!);
    return found(text, others);
  };
  for (const text of ["garden plan", "Plan g", "home/pl", "ΟΔΟΣΑ"]) {
    for (let end = 1; end <= text.length; end++) {
      expect(found(text.slice(0, end), entries)).toEqual(fresh(text.slice(0, end)));
    }
    // A note that comes while somebody types is found by the next letter.
    put("new", `New ${text}`, "Home");
    // The same text is asked again after the new note came, so an answer kept from before would
    // lack it.
    expect(found(text, entries)).toEqual(fresh(text));
    expect(found(text, entries)).toContain(`New ${text}`);
  }
});
