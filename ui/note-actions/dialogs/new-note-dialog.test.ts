// @vitest-environment happy-dom
import { afterEach, describe, expect, it, vi } from "vitest";
import type { NoteTypeDefinitions } from "../../note/types/note-type";
import { createNoteTypeRegistry } from "../../note/types/registry";
import { showExtractDialog } from "./extract-dialog";
import { type QuickNoteOptions, showQuickNoteDialog } from "./new-note-dialog";
import type { TemplateAnswer } from "./new-note-request";

/**
 * The one type of these tests that the vault defines itself. A property with `create: true` gets a
 * field in the dialog, and `folder` is where the note goes while nobody picks another place.
 */
const types: NoteTypeDefinitions = {
  meeting: { label: "Meeting", folder: "meetings", properties: [{ key: "people", create: true }] },
};
/**
 * As `people` is a number, a typed “4” comes back as 4 in the planned fields.
 */
const propertyDefinitions = { people: { type: "number" } };

/**
 * Builds a registry over fixed data, shows the dialog and lets its first promises pass. As an
 * async function takes on the promise it returns, awaiting `open()` means waiting for the dialog
 * to end. So tests keep the promise, work on the page, and await it last. The dialog is not there
 * yet when the call returns, which is why they poll with `vi.waitFor`.
 */
async function open(options: QuickNoteOptions = {}) {
  const noteTypeRegistry = createNoteTypeRegistry({
    data: {
      getNoteTypeDefs: async () => ({
        state: "valid",
        definitions: types,
        builtinOverrides: {},
        inert: {},
        diagnostics: [],
        sourceRevision: null,
      }),
    },
    customProperties: { invalidateDefsCache() {}, getPropertyDefinitionsSnapshot: () => propertyDefinitions },
    markPropertyDefinitionsChanged: () => 0,
  });
  // The dialog resolves its type while it is being built, so the definitions have to be loaded by
  // then.
  await noteTypeRegistry.load();
  const answer = showQuickNoteDialog({
    noteTypeRegistry,
    subdirDefaults: { note: "inbox", task: "tasks" },
    ...options,
  });
  await settle();
  return answer;
}

/**
 * A timer runs after the promise callbacks that are already queued, so one turn is enough for work
 * that waits for nothing slower.
 */
const settle = () => new Promise((resolve) => setTimeout(resolve));
/**
 * The `!` only quiets the compiler: the result is null while the field is missing, and the waits
 * below test for just that.
 */
const field = (name: string) => document.querySelector<HTMLInputElement>(`[aria-label="${name}"]`)!;
const confirm = () => document.querySelector<HTMLButtonElement>('[data-testid="quick-note-confirm"]')!;
const choose = async (type: string) => {
  document.querySelector<HTMLElement>(`[data-type="${type}"]`)?.click();
  await settle();
};
/**
 * Setting `value` from code fires no event, so both are sent by hand. The title and the folder
 * react to `input`.
 */
const fill = (name: string, value: string) => {
  const input = field(name);
  input.value = value;
  input.dispatchEvent(new Event("input", { bubbles: true }));
  input.dispatchEvent(new Event("change", { bubbles: true }));
};

// The lookups above search the whole document and take the first match, so a dialog left open by
// one test would be found by the next.
afterEach(() => document.body.replaceChildren());

describe("the new-note dialog", () => {
  it("makes a private note of something private, and tells who gets it once the person wants it otherwise", async () => {
    const others = () => document.querySelector<HTMLElement>(".quick-note-others")!;
    // The text stays in the element while it is hidden, so `hidden` has to be asked first to know
    // what the person sees.
    const shown = () => (others().hidden ? "" : others().textContent);
    const make = async (wantsPrivate: boolean) => {
      const answer = open({
        defaultTitle: "Names",
        isPrivate: Promise.resolve(true),
        whoGets: async () => "All get it.",
      });
      await vi.waitFor(() => expect(document.querySelector(".quick-note-privacy:not([hidden])")).not.toBeNull());
      // The box starts out checked, so one click makes the note not private, and its `change`
      // event brings up the line about the others.
      if (!wantsPrivate) document.querySelector<HTMLInputElement>(".quick-note-privacy input")!.click();
      await settle();
      const told = shown();
      confirm().click();
      return [told, (await answer)?.isPrivate];
    };
    // The second dialog opens only after the first has ended, since both are reached through the
    // same selectors.
    expect([await make(true), await make(false)]).toEqual([
      ["", true],
      ["All get it.", false],
    ]);
  });

  it("follows the type until the person has chosen", async () => {
    const answer = open({ defaultTitleForType: (type) => (type === "task" ? "Review" : "") });
    await vi.waitFor(() => expect(confirm()).not.toBeNull());
    await choose("task");
    expect([field("Title").value, field("Folder").value]).toEqual(["Review", "tasks"]);
    fill("Title", "Mine");
    fill("Folder", "here");
    // Going away and back would write “Review” and “tasks” once more if typing had not marked both
    // fields as the person's own.
    await choose("note");
    await choose("task");
    expect([field("Title").value, field("Folder").value]).toEqual(["Mine", "here"]);
    confirm().click();
    // The whole result is compared. `insertLink` is false although its box starts out checked,
    // because the option was not offered, and there is no `isPrivate`, as that row stayed hidden.
    expect(await answer).toEqual({
      title: "Mine",
      type: "task",
      subdir: "here",
      templateId: null,
      insertLink: false,
    });
  });

  it("shows the day and the priority that the list gives a new task", async () => {
    // Nobody answers this dialog, so its promise stays open and is dropped on purpose.
    void open({ defaultType: "task", queryDefaults: { values: { due: "2027-01-07", priority: "high" } } });
    await vi.waitFor(() => expect(field("Due")).not.toBeNull());
    expect([field("Due").value, field("Priority").value]).toEqual(["7 Jan 2027", "high"]);
  });

  it("gives a repeating task the day on which it begins, but for one that has a day", async () => {
    const answer = open({ defaultType: "task", defaultTitle: "Bins" });
    await vi.waitFor(() => expect(field("Due")).not.toBeNull());
    const press = async (label: string) => {
      [...document.querySelectorAll("button")].find(({ textContent }) => textContent === label)?.click();
      await settle();
    };
    // Presses the button that bears the present summary, sets the dialog this opens, saves, and
    // gives back the day then shown under Due. The values are set without events, so they count
    // only because they are read on Save.
    const repeatFrom = async (summary: string, start: string) => {
      await press(summary);
      // Two dialogs may be open at this point, and the one opened last stands last in the
      // document.
      const dialog = [...document.querySelectorAll('[role="dialog"]')].at(-1);
      const often = dialog?.querySelector("select");
      if (often) often.value = "daily";
      const [first] = dialog?.querySelectorAll<HTMLInputElement>('input[role="combobox"]') ?? [];
      if (first) first.value = start;
      await press("Save");
      return field("Due").value;
    };
    expect(await repeatFrom("Does not repeat", "2027-01-06")).toBe("6 Jan 2027");
    expect(await repeatFrom("Daily", "2027-01-13")).toBe("13 Jan 2027");
    // Until here the day followed the start, from 6 to 13 January. Once it is typed, a start on 20
    // January leaves it at 14 January.
    fill("Due", "14 Jan 2027");
    expect(await repeatFrom("Daily", "2027-01-20")).toBe("14 Jan 2027");
    confirm().click();
    expect(await answer).toMatchObject({ due: "2027-01-14", repeat: { start: "2027-01-20" } });
  });

  it("makes no task whose day was only half typed", async () => {
    const answer = open({ defaultType: "task", defaultTitle: "Call" });
    await vi.waitFor(() => expect(field("Due")).not.toBeNull());
    // The first round has to be refused and the second taken. That the button is still there at
    // the start of the second round shows that “30 June 27” did not close the dialog.
    for (const day of ["30 June 27", "30 June 2027"]) {
      expect(confirm()).not.toBeNull();
      fill("Due", day);
      confirm().click();
      await settle();
    }
    expect(await answer).toMatchObject({ due: "2027-06-30" });
  });

  it("works out a note of the vault's own type, and says what keeps it from being made", async () => {
    const loadTemplateForCreation = vi.fn(async (): Promise<TemplateAnswer> => ({ status: "missing" }));
    const answer = open({ defaultType: "meeting", defaultTemplates: { meeting: "gone" }, loadTemplateForCreation });
    await vi.waitFor(() => expect(document.body.textContent).toContain("The selected template “gone” is unavailable."));
    expect(confirm().disabled).toBe(true);
    const template = field("Template");
    // The empty value is the choice of no template, which takes away the error and lets the button
    // work again.
    template.value = "";
    template.dispatchEvent(new Event("change"));
    await settle();
    fill("Title", "Monday");
    fill("people", "4");
    // The field never had the real focus, so leaving it has to be told by hand.
    field("people").dispatchEvent(new Event("blur"));
    confirm().click();
    expect(await answer).toMatchObject({
      subdir: "meetings",
      templateId: null,
      fields: { title: "Monday", type: "meeting", people: 4 },
      editedKeys: ["people"],
    });
  });

  it("makes the note at Enter also when its title ends in a date, which Tab writes out", async () => {
    const press = (key: string) =>
      field("Title").dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true }));
    const answer = open();
    await vi.waitFor(() => expect(confirm()).not.toBeNull());
    fill("Title", "Call with Anna tomorrow");
    // “tomorrow” could be turned into a date here, but nobody moved into the menu, so Enter keeps
    // the title as typed.
    press("Enter");
    expect(await answer).toMatchObject({ title: "Call with Anna tomorrow" });

    // Tab takes the date at once, while ArrowDown first enters the menu, where Enter takes it. In
    // both cases the Enter after the loop makes the note.
    for (const keys of [["Tab"], ["ArrowDown", "Enter"]]) {
      const dated = open();
      await vi.waitFor(() => expect(confirm()).not.toBeNull());
      fill("Title", "Call with Anna tomorrow");
      keys.forEach(press);
      press("Enter");
      // The pattern asks for something other than “tomorrow” after the name, so the test holds on
      // whatever day it runs.
      expect((await dated)?.title).toMatch(/^Call with Anna (?!tomorrow)\S/);
    }
  });

  describe("while its template is read", () => {
    // Opens a meeting whose template waits until `arrive` is called. The answer is handed back
    // inside an object, because returning the promise itself would make the caller wait for the
    // end of the dialog.
    async function openWithSlowTemplate() {
      let arrive = () => {};
      const read = new Promise<void>((resolve) => {
        arrive = resolve;
      });
      const answer = open({
        defaultType: "meeting",
        defaultTemplates: { meeting: "agenda" },
        // Each call keeps the title it was asked with. A body of “# Monday” therefore needs a call
        // made after that title was typed, not just the first one.
        async loadTemplateForCreation({ title }) {
          await read;
          const template = {
            id: "agenda",
            frontmatter: { people: 2 },
            body: `# ${title}`,
            cursorOffset: null,
            targetType: null,
          };
          return { status: "resolved", template };
        },
      });
      await vi.waitFor(() => expect(document.body.textContent).toContain("Loading template…"));
      await settle();
      return { answer, arrive };
    }
    const enter = () => field("Title").dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true }));

    it("takes an Enter, and makes the note once the template is there", async () => {
      const { answer, arrive } = await openWithSlowTemplate();
      fill("Title", "Monday");
      enter();
      await settle();
      // The promise stays resolved from now on, so a later request for the template is answered
      // without a wait.
      arrive();
      await vi.waitFor(() => expect(confirm()).toBeNull());
      expect(await answer).toMatchObject({ body: "# Monday", fields: { people: 2 } });
    });

    // An untouched field takes the 2 of the template, and one with a typed 4 keeps it. In both
    // cases the focus has to stay where it was.
    it.each([
      ["", "2"],
      ["4", "4"],
    ])("leaves the keyboard in a field that holds %j", async (typed, shown) => {
      const { answer, arrive } = await openWithSlowTemplate();
      field("people").focus();
      if (typed) fill("people", typed);
      arrive();
      await vi.waitFor(() => expect(confirm().disabled).toBe(false));
      expect(document.activeElement).toBe(field("people"));
      expect(field("people").value).toBe(shown);
      document.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape" }));
      await answer;
    });
  });

  it("shows the templates of the last type only", async () => {
    // Holds the resolvers in the order of the requests: 0 is for the note, 1 for the task. The
    // test can thus answer the later one first.
    const answers: ((list: { id: string; title: string }[]) => void)[] = [];
    const answer = open({ listTemplates: () => new Promise((resolve) => answers.push(resolve)) });
    await vi.waitFor(() => expect(answers).toHaveLength(1));
    await choose("task");
    answers[1]?.([{ id: "t", title: "For tasks" }]);
    await settle();
    // This answer belongs to a type that is no longer chosen, so it must not replace the list
    // already shown.
    answers[0]?.([{ id: "n", title: "For notes" }]);
    await settle();
    expect(field("Template").textContent).toBe("No templateFor tasks");
    document.dispatchEvent(new KeyboardEvent("keydown", { key: "Escape" }));
    expect(await answer).toBeNull();
  });
});

it("offers to create a note only under a title that no note has, and tells two of one title apart", async () => {
  const items = [
    { id: "e", title: "Big road" },
    { id: "a", title: "Plan" },
    { id: "b", title: "Road" },
    { id: "c", title: "Road", subdir: "Trips" },
    // Nobody would see the text there.
    { id: "d", title: "Road board", type: "canvas" },
  ];
  const answer = showExtractDialog({ getAllItems: () => items, excludeItemId: "a", getHeadings: async () => [] });
  // The text of a row runs together without spaces: “note”, the title, then the folder, as in
  // “noteRoadTrips”.
  const rows = () => [...document.querySelectorAll(".extract-row")].map(({ textContent }) => textContent);
  const search = document.querySelector<HTMLInputElement>('input[type="search"]')!;
  // “PLAN” gives no row at all: the excluded note is not listed, yet its title counts as taken,
  // whatever the case. “ro” is nobody's whole title, so it can be created, while “road” cannot.
  const shown = ["", "PLAN", "ro", "road"].map((text) => {
    search.value = text;
    search.dispatchEvent(new Event("input"));
    return rows();
  });
  const roads = ["noteRoad", "noteRoadTrips"];
  // The exact name comes first: Enter takes that.
  const found = [...roads, "noteBig road"];
  expect(shown).toEqual([["noteBig road", ...roads], [], ["Create “ro”", ...found], found]);
  const actions = document.querySelector<HTMLElement>(".extract-actions")!;
  const isOffered = ["ro", "plans"].map((text) => {
    search.value = text;
    search.dispatchEvent(new Event("input"));
    // A part of its name is enough for a note, and what is out of sight gets no text.
    if (text === "ro") search.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", bubbles: true }));
    return !actions.hidden;
  });
  expect(isOffered).toEqual([true, false]);
  search.value = "road";
  search.dispatchEvent(new Event("input"));
  document.querySelector<HTMLElement>('[data-note-id="b"]')?.click();
  await settle();
  expect(document.body.textContent).toContain("No headings in this note");
  const link = document.querySelector<HTMLInputElement>(".extract-actions input")!;
  // The box starts out checked, so this click is what makes `replaceWithLink` false.
  link.click();
  [...document.querySelectorAll("button")].find(({ textContent }) => textContent === "Add to top of file")?.click();
  expect(await answer).toMatchObject({ targetId: "b", heading: null, placement: "top", replaceWithLink: false });
});
