// @vitest-environment happy-dom
import { describe, expect, it, vi } from "vitest";
import { isTypingKept } from "../../ui/kit/keep-typing";
import { localDateKey } from "../../ui/records/routines/completion-inputs";
import type { PageContext } from "../../ui/records/workspace/page-context";
import { meantNote } from "../../ui/shell/meant-note";
import { noteText, openTestVault } from "../../ui/vault/data-layer/test-vault";
import type { VaultDataLayer } from "../../ui/vault/data-layer/vault-data-layer";
import { installActiveDataLayer } from "../../ui/vault/data-layer/workspace-scope";
import { createIndexChangeBatch } from "../../ui/vault/index/change-batch";
import { dayLabel, daysBetween } from "./days";
import { JournalPage } from "./journal-page";
import { layoutScrubberMarks } from "./scrubber-marks";
import { type FeedObserver, WindowedFeed, type WindowedFeedOptions } from "./windowed-feed";

const DAY_MS = 86_400_000;
/** The days from one to another, newest first. */
function daysDown(last: string, first: string): string[] {
  const count = (Date.parse(last) - Date.parse(first)) / DAY_MS + 1;
  return Array.from({ length: count }, (_, at) => new Date(Date.parse(last) - at * DAY_MS).toISOString().slice(0, 10));
}

it("names days and counts those that are missing between two", () => {
  expect(dayLabel("2026-03-05")).toBe("Thu 5 Mar 2026");
  expect(dayLabel("someday")).toBe("someday");
  expect([daysBetween("2026-03-05", "2026-03-01"), daysBetween("2026-03-05", "2026-03-04")]).toEqual([3, 0]);
  expect(daysBetween("2026-03-30", "2026-03-28"), "across a change of clocks").toBe(1);
});

it.each([
  ["years and quarters", daysDown("2026-03-05", "2024-01-01"), ["2026", "Jan", "2025", "Oct", "Jul", "Apr", "Jan"]],
  [
    "quarters also in the first days of a year",
    daysDown("2027-01-04", "2025-11-01"),
    ["2027", "Oct", "Jul", "Apr", "Jan", "2025"],
  ],
  [
    "years alone where months stand too close",
    Array.from({ length: 39 }, (_, at) => new Date(Date.UTC(2026, 2 - at, 1)).toISOString().slice(0, 10)),
    ["2026", "2025", "2024", "2023"],
  ],
  ["nothing for one day", ["2026-03-05"], []],
])("marks a timeline with %s", (_, dates, expected) => {
  const marks = layoutScrubberMarks(dates, 600);
  const labels = marks.filter(({ kind }) => kind !== "tick");
  expect(labels.map(({ text }) => text).slice(0, 7)).toEqual(expected);
  expect(labels.every(({ top }, at) => at === 0 || top - labels[at - 1]!.top >= 22)).toBe(true);
});

it("leads to the note of a day that is locked, which the feed leaves out", async () => {
  const locked = "---\nid: j\ntype: journal\ntitle: Journal — 2026-03-05\nlocked: 1\nlockedKey: k\n---\nSealed\n";
  const { data, paths } = await openTestVault({ "Day.md": locked });
  const navigate = vi.fn();
  const container = document.body.appendChild(document.createElement("div"));
  const page = new JournalPage(container, { navigate } as unknown as PageContext, data as unknown as VaultDataLayer);
  await page.start({ date: "2026-03-05" });
  expect(document.querySelector(".quimbel-toast")?.textContent).toContain("Thu 5 Mar 2026 is locked.");
  document.querySelector<HTMLElement>(".quimbel-toast-action")!.click();
  expect(navigate).toHaveBeenCalledWith("notes", { noteId: "j" });
  expect((await paths()).filter((path) => path.endsWith(".md"))).toEqual(["Day.md"]);
  page.destroy();
  await data.shutdown();
});

it("has one today, also after a night", async () => {
  vi.useFakeTimers({ now: new Date(2026, 11, 31, 22), toFake: ["Date", "setInterval", "clearInterval"] });
  const { data } = await openTestVault({});
  installActiveDataLayer(data);
  const container = document.body.appendChild(document.createElement("div"));
  container.checkVisibility = () => true;
  const page = new JournalPage(container, { setContext() {} } as unknown as PageContext, data);
  const days = (selector: string) =>
    [...container.querySelectorAll<HTMLElement>(selector)].map(({ dataset }) => dataset["date"]);
  await page.start({});
  expect(days(".entry-today-card")).toEqual(["2026-12-31"]);
  // Keys and commands mean the day in which somebody writes.
  expect(meantNote(container.querySelector(".entry-editor-body"), {})).toBe(data.listFiles()[0]!.id);
  vi.setSystemTime(new Date(2027, 0, 1, 8));
  vi.advanceTimersByTime(60_000);
  expect(days(".journal-recent-day.is-today")).toEqual(["2027-01-01"]);
  container.dispatchEvent(new Event("pointermove"));
  await vi.waitFor(() => expect(days(".entry-today-card")).toEqual(["2027-01-01"]));
  page.destroy();
  installActiveDataLayer(null);
  vi.useRealTimers();
});

it("has what somebody begins with after a night in the new day from the first letter on", async () => {
  vi.useFakeTimers({ now: new Date(2026, 11, 31, 22), toFake: ["Date"] });
  const { data } = await openTestVault({});
  installActiveDataLayer(data);
  const container = document.body.appendChild(document.createElement("div"));
  container.checkVisibility = () => true;
  const page = new JournalPage(container, { setContext() {} } as unknown as PageContext, data);
  await page.start({});
  vi.setSystemTime(new Date(2027, 0, 1, 8));
  const written: string[] = [];
  document.execCommand = (_command, _ui, text) => {
    const day = document.activeElement?.closest<HTMLElement>(".feed-entry")?.dataset["date"];
    return written.push(`${day}: ${text}`) > 0;
  };
  const key = new KeyboardEvent("keydown", { key: "S", bubbles: true, cancelable: true });
  container.querySelector(".cm-content")!.dispatchEvent(key);
  expect(key.defaultPrevented).toBe(true);
  await vi.waitFor(() => expect(written).toEqual(["2027-01-01: S"]));
  page.destroy();
  installActiveDataLayer(null);
  vi.useRealTimers();
});

it("keeps what is typed while the day's entry that another device began first takes the caret", async () => {
  const { data, fs } = await openTestVault({});
  installActiveDataLayer(data);
  const container = document.body.appendChild(document.createElement("div"));
  const page = new JournalPage(container, { setContext() {} } as unknown as PageContext, data);
  await page.start({});
  const date = localDateKey(Date.now());
  const header = `type: journal\ndate: ${date}\ncreated: 2020-01-01T00:00:00.000Z\n`;
  fs.put("First.md", noteText("first", `Journal — ${date}`, "", header));
  const batch = createIndexChangeBatch("sync");
  await data.index.reindexVaultPath(fs, "First.md", "created", batch);
  data.index.commitIndexChanges(batch);
  expect(isTypingKept()).toBe(true);
  await vi.waitUntil(() => !isTypingKept());
  expect(document.activeElement?.matches(".cm-content")).toBe(true);
  page.destroy();
  installActiveDataLayer(null);
});

describe("the feed", () => {
  function openFeed(more: Partial<WindowedFeedOptions<{ key: string }, string>> = {}) {
    const state = { items: Array.from({ length: 100 }, (_, at) => ({ key: `k${at}` })) };
    const element = document.createElement("div");
    document.body.append(element);
    const observer: FeedObserver = { observe() {}, unobserve() {}, disconnect() {} };
    const feed = new WindowedFeed<{ key: string }, string>({
      element,
      getItems: () => state.items,
      keyOf: ({ key }) => key,
      loadItem: async ({ key }) => key,
      mountItem(_, key, before) {
        const item = document.createElement("p");
        item.textContent = key;
        before.before(item);
        return item;
      },
      unmountItem: (_, item) => item.remove(),
      createObserver: () => observer,
      ...more,
    });
    const shown = () => [...element.querySelectorAll("p")].map(({ textContent }) => Number(textContent?.slice(1)));
    const span = () => [shown()[0], shown().at(-1)];
    return { state, feed, shown, span };
  }

  it("opens around an item, grows to near ones and begins anew for far ones", async () => {
    const { feed, span, shown } = openFeed();
    expect(await feed.jumpTo("nowhere")).toBeNull();
    expect((await feed.jumpTo("k50"))?.reset).toBe(true);
    expect(span()).toEqual([47, 63]);
    expect((await feed.jumpTo("k83"))?.reset).toBe(false);
    expect(span()).toEqual([47, 91]);
    expect((await feed.jumpTo("k10"))?.reset).toBe(true);
    expect(span()).toEqual([7, 23]);
    await feed.extendStart();
    expect(shown()).toEqual(Array.from({ length: 24 }, (_, at) => at));
  });

  it("holds the view still when what stands above it is redrawn or grows by itself", async () => {
    const [edge, heights] = [300, new Map<Element, number>()];
    const boxOf = (element: Element) => {
      const before = element.parentElement ? [...element.parentElement.querySelectorAll("p")] : [];
      const above = before.slice(0, before.indexOf(element as HTMLParagraphElement));
      const top = above.reduce((sum, one) => sum + (heights.get(one) ?? 100), 0);
      return { top, height: heights.get(element) ?? 100 } as DOMRect;
    };
    let report: ResizeObserverCallback = () => {};
    class Observer implements ResizeObserver {
      constructor(callback: ResizeObserverCallback) {
        report = callback;
      }
      observe() {}
      unobserve() {}
      disconnect() {}
    }
    vi.stubGlobal("ResizeObserver", Observer);
    const boxes = vi.spyOn(Element.prototype, "getBoundingClientRect").mockImplementation(function (this: Element) {
      return this.tagName === "P" ? boxOf(this) : ({ top: edge } as DOMRect);
    });
    try {
      const { feed } = openFeed();
      const first = (await feed.jumpTo("k0"))!.element!;
      const scroller = first.parentElement!;
      const items = [...scroller.querySelectorAll("p")];
      // Two days above the view have grown, as has the one that is being read.
      const grown = new Map([2, 0, 3].map((at) => [items[at]!, at === 3 ? 400 : 140]));
      for (const [item, height] of grown) heights.set(item, height);
      report(
        [...grown.keys()].map((target) => ({ target }) as unknown as ResizeObserverEntry),
        new Observer(() => {}),
      );
      expect(scroller.scrollTop).toBe(80);
    } finally {
      boxes.mockRestore();
      vi.unstubAllGlobals();
    }
  });

  it("follows the list, and passes over what can't be loaded", async () => {
    const { feed, state, shown, span } = openFeed({
      loadItem: async ({ key }) => {
        if (key === "k2") throw new Error("unreadable");
        return key;
      },
    });
    await feed.jumpTo("k0");
    expect(shown().slice(0, 4)).toEqual([0, 1, 3, 4]);
    state.items = state.items.filter(({ key }) => key !== "k3");
    state.items.splice(1, 0, { key: "k200" });
    await feed.itemsChanged();
    expect(shown().slice(0, 4)).toEqual([0, 200, 1, 4]);
    state.items = [{ key: "k500" }, { key: "k501" }];
    await feed.itemsChanged();
    expect(span()).toEqual([500, 501]);
  });

  it("lets go of what is far away once the scrolling rests, but not of what is in use", async () => {
    vi.useFakeTimers();
    try {
      const { feed, span } = openFeed({ canUnmount: ({ key }) => key !== "k5" });
      await feed.jumpTo("k0");
      for (let step = 0; step < 5; step += 1) await feed.extendEnd();
      await vi.advanceTimersByTimeAsync(300);
      expect(span()).toEqual([5, 83]);
    } finally {
      vi.useRealTimers();
    }
  });
});
