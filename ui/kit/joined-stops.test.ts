// @vitest-environment happy-dom
import { expect, it, vi } from "vitest";
import { joinTabStops } from "./joined-stops";

it("keeps one tab stop while rows come and go, and looks at the new ones alone", async () => {
  const list = document.createElement("ul");
  document.body.replaceChildren(list);
  const add = (name: string) => {
    const row = document.createElement("li");
    row.innerHTML = `<button>${name}</button>`;
    list.append(row);
    return row;
  };
  // A button without a tabindex has tabIndex 0 too, so a new row that nobody looked at would show
  // up here as a second stop.
  const stops = () => [...list.querySelectorAll("button")].filter(({ tabIndex }) => tabIndex === 0);
  const names = () => stops().map(({ textContent }) => textContent);
  const [first, second] = [add("First"), add("Second")];
  const stop = joinTabStops(list, "button");
  expect(names()).toEqual(["First"]);

  // Spied on only now, because joining itself reads all controls through the list. A new row is
  // searched from the row, not from here.
  const lookAtAll = vi.spyOn(list, "querySelectorAll");
  add("Third");
  await vi.waitFor(() => expect(list.lastElementChild?.querySelector("button")?.tabIndex).toBe(-1));
  expect(lookAtAll).not.toHaveBeenCalled();

  // The stop goes with its row. The search starts again from place 0, where "Second" now stands.
  first.remove();
  await vi.waitFor(() => expect(names()).toEqual(["Second"]));
  // Here the stop is still in the list but can't take the focus; the observer hears of it through
  // the "disabled" attribute.
  second.querySelector("button")!.disabled = true;
  await vi.waitFor(() => expect(names()).toEqual(["Third"]));
  stop();
});

it("leaves no listener at the window, which would keep lists that are gone", async () => {
  document.body.innerHTML = "<ul><button>First</button><button>Second</button></ul>";
  const listening = vi.spyOn(document, "addEventListener");
  const gone = vi.spyOn(document, "removeEventListener");
  // The answer is dropped on purpose: nothing aborts the signal, so settling has to take the
  // keydown listener off the document by itself.
  joinTabStops(document.querySelector("ul")!, "button");
  document.querySelector("button")!.remove();
  await vi.waitFor(() => expect(document.querySelector("button")!.tabIndex).toBe(0));
  expect(gone.mock.calls.length).toBe(listening.mock.calls.length);
});

it("has a tab stop also where it was drawn before it is shown", () => {
  // Where no control can take the focus yet, the stop falls to the first one that isn't disabled,
  // here the second button.
  document.body.innerHTML = "<div hidden><ul><button disabled></button><button>First</button></ul></div>";
  const stop = joinTabStops(document.querySelector("ul")!, "button");
  document.querySelector("div")!.hidden = false;
  // Read without waiting, so the stop must have been set while joining, not by the observer
  // afterwards.
  expect([...document.querySelectorAll("button")].map(({ tabIndex }) => tabIndex)).toEqual([-1, 0]);
  stop();
});

it("begins at the control that has the focus already", () => {
  document.body.innerHTML = "<ul><button>First</button><button>Second</button></ul>";
  // Focused before joining, when no focusin listener exists yet; only the look at the active
  // element can find it.
  document.querySelectorAll("button")[1]!.focus();
  const stop = joinTabStops(document.querySelector("ul")!, "button");
  expect([...document.querySelectorAll("button")].map(({ tabIndex }) => tabIndex)).toEqual([-1, 0]);
  stop();
});

it("goes to the ends of what is listed, not of the controls beside it", () => {
  const row = (name: string) => `<li><button class="entry">${name}</button><button>More</button></li>`;
  document.body.innerHTML = `<ul><button>Group</button>${row("First")}${row("Last")}</ul>`;
  const stop = joinTabStops(document.querySelector("ul")!, "button", ".entry");
  const press = (key: string) => {
    document.activeElement!.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true, cancelable: true }));
    return document.activeElement!.textContent;
  };
  document.querySelector("button")!.focus();
  // From "Group", End passes over the last "More" to the entry "Last". Pressed again it stays
  // there, and Home stops at "First", not at "Group".
  expect([press("End"), press("End"), press("Home")]).toEqual(["Last", "Last", "First"]);
  stop();
});
