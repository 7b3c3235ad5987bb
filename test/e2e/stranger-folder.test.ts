/*
 * Fills a vault with web addresses in places that hold a colour, a picture or a place name, shows
 * each of these places and checks that none of the addresses is requested. The constants build the
 * files; the test serialises them, starts the application on them and records https requests from
 * before the vault is picked. On its way it opens two links with custom protocols and examines the
 * question that each brings up. A request of the test's own comes last and marks the end of the
 * list.
 */
import type { Locator, Page } from "playwright-core";
import { expect, it } from "vitest";
import { pickVault } from "../driven-application";
import { Application } from "./application";

/**
 * The last part says where an address was planted, so a stray entry in the list of requests names
 * the place that caused it.
 */
const seen = (what: string) => `https://stranger.test/${what}`;
const address = (what: string) => `url(${seen(what)})`;

/**
 * The elements of the scene spread this first, so their own keys win: the linked box has y 200
 * instead of 60, below the first box, which ends at 120.
 */
const box = { type: "rectangle", x: 300, y: 60, width: 80, height: 60, version: 1, versionNonce: 1, isDeleted: false };
const scene = {
  type: "excalidraw",
  elements: [
    { ...box, id: "box", strokeColor: address("stroke"), backgroundColor: address("fill"), fillStyle: "solid" },
    { ...box, id: "linked", y: 200, backgroundColor: "red", fillStyle: "solid", link: "smb://harbour.test/all" },
    { ...box, id: "picture", type: "image", x: 500, fileId: "far", status: "saved", scale: [1, 1] },
  ],
  appState: { viewBackgroundColor: address("ground") },
  files: { far: { id: "far", mimeType: "image/png", dataURL: seen("picture"), created: 1 } },
};
const card = { type: "item-card", y: 0, width: 300, height: 250 };
/**
 * Requests are recorded for every https host, so a preview or player fetched from here before
 * anybody presses play fails the test too.
 */
const video = "https://www.youtube.com/watch?v=dQw4w9WgXcQ";
const board = {
  version: 1,
  edges: [],
  nodes: [
    { ...card, id: "drawing", x: 0, props: { target: { kind: "meta", id: "draw" }, displayMode: "preview" } },
    { ...card, id: "video", type: "link-card", x: 350, props: { url: video, provider: "youtube" } },
  ],
};
const mood = { type: "list", options: [{ value: "good", color: "red", bg: address("option") }] };
/**
 * The condition holds for a property that has a value. The host note sets plan to sail, so this
 * style applies there and its address would come into use.
 */
const rule = { operator: "is-not-empty", value: "", style: { bg: address("condition") } };

// Anybody can send an invitation, which becomes a note by itself.
const invitation = `---
id: lecture
type: event
title: Lecture
calendarManaged: true
location: ${seen("place.png")}
attendees:
  - "![Ann](${seen("attendee.png")})"
---
`;
/**
 * With the location visible, the saved view has to show its address as the text of a cell, which
 * the test waits for.
 */
const columns = ["title", "location"].map((key) => ({ key, visible: true }));
const table = {
  id: "table",
  name: "Table",
  type: "table",
  columns,
  sort: [],
  filter: [],
  group: { key: "" },
  options: {},
};
const savedView = {
  ...{ kind: "saved-view", version: 1, id: "talks", name: "Talks", parent: { kind: "folder", path: "" } },
  config: { query: "type:event", filterPresets: [], activeView: "table", views: [table], defaultTemplate: null },
  ...{ defaultPresentationId: "table", created: "2026-01-01T00:00:00.000Z", updated: "2026-01-01T00:00:00.000Z" },
};

/**
 * Keys are paths in the vault. The entries depend on each other: the board's card finds the
 * drawing by the id draw, and the host note uses the tag, both properties and the embedded sketch,
 * so that their styles are drawn.
 */
const FILES = {
  ".quimbel/general-settings.json": { "externalLinks.allowedProtocols": ["ssh"] },
  ".quimbel/style-settings.json": {
    "light.colorBg": address("style"),
    "light.colorSurface": `var(--none, ${address("variable")})`,
    "dark.colorBg": address("style"),
    "light.colorBorder": "#0a0b0c",
    "light.filenameHeaderColor": "#fefefe",
    fontFamily: "Wingdings",
  },
  ".quimbel/tag-registry.json": { boat: { color: "red", bg: address("tag") } },
  ".quimbel/property-defs.json": { mood, plan: { type: "text", conditionalFormatting: { rules: [rule] } } },
  ".quimbel/saved-views.json": { __schema: 7, talks: savedView },
  "Lecture.md": invitation,
  "Sketch.md": "---\nid: draw\ntype: drawing\ntitle: Sketch\n---\n",
  "Sketch.excalidraw": scene,
  "Board.md": "---\nid: board\ntype: canvas\ntitle: Board\n---\n",
  "Board.canvas.json": board,
  "bill\u202efdp.exe": "MZ",
  "Host.md":
    "---\nid: host\nmood: good\nplan: sail\n---\n#boat\n\n![[Sketch]]\n\nGo to [the harbour](ssh://harbour.test).\n",
};

/** Whether a press on the confirming button would hit it at the moment in which the next question appears. */
function wouldHitNextQuestion(page: Page): Promise<boolean> {
  // The promise settles when the next dialog appears, so the call has to start before the click
  // that opens it and be awaited after. Awaited at once, it would hang.
  return page.evaluate(
    () =>
      new Promise((resolve) => {
        // Observer callbacks run as soon as the script that changed the page has finished, before
        // another press can be handled. Without subtree, direct children of the body alone are
        // noticed.
        new MutationObserver((_, observer) => {
          const button = document.querySelector('[data-testid="confirm-dialog-confirm"]');
          if (!button) return;
          observer.disconnect();
          const { x, y, width, height } = button.getBoundingClientRect();
          // This takes the topmost element at the button's centre: for x 100 and width 80 it looks
          // at 140. A press on something inside the button counts as a hit.
          resolve(button.contains(document.elementFromPoint(x + width / 2, y + height / 2)));
        }).observe(document.body, { childList: true });
      }),
  );
}

it("tells nobody that a stranger's folder is looked at, and asks in the theme's own look before it starts a program", async () => {
  const text = (content: string | object) => (typeof content === "string" ? content : JSON.stringify(content));
  const files = Object.fromEntries(Object.entries(FILES).map(([path, content]) => [path, text(content)]));
  const { page } = await Application.start({ files });
  const asked: string[] = [];
  // Listening starts before the vault is picked, since requests made while the folder is first
  // read would otherwise go unrecorded.
  page.on("request", (request) => {
    if (/^https:/.test(request.url())) asked.push(request.url());
  });
  await pickVault(page);
  // A name is read in the order in which it is written.
  await expect.poll(() => page.getByRole("treeitem").allInnerTexts()).toContain("billfdp.exe");
  // Each visit waits for a sign that the content is drawn. Without these waits the list could stay
  // empty merely because nothing had been shown yet.
  await page.getByRole("treeitem", { name: "Sketch" }).click();
  await page.locator(".excalidraw__canvas.interactive").waitFor();
  await page.getByRole("treeitem", { name: "Board" }).click();
  await page.getByRole("button", { name: "Play video" }).waitFor();
  await page.locator(".canvas-board svg[aria-label=Sketch]").waitFor();
  await page.getByRole("treeitem", { name: "Talks" }).click();
  await page.getByRole("gridcell", { name: seen("place.png") }).waitFor();
  await page.getByRole("treeitem", { name: "Lecture" }).click();
  await page.getByRole("button", { name: "Properties" }).click();
  await page.getByRole("group", { name: "Attendees" }).getByText("Ann").first().waitFor();
  await page.getByRole("treeitem", { name: "Host" }).click();
  await page.getByText("sail").waitFor();
  // Deliberately not awaited here: the observer must be waiting when the click below opens the
  // question.
  const isHitByDoubleClick = wouldHitNextQuestion(page);
  await page.getByRole("img", { name: "Sketch" }).locator("a").click();
  expect(await isHitByDoubleClick).toBe(false);
  // Declining closes this question before the next link is pressed. The ssh link is asked about as
  // well, although the folder's own settings list ssh as allowed.
  await page.getByRole("dialog", { name: "Open smb link?" }).getByRole("button", { name: "Not now" }).click();
  await page.getByText("the harbour").click();
  const question = page.getByRole("dialog", { name: "Open ssh link?" });
  await question.waitFor();
  // The folder's colours are used where they hide no text, and never in a question.
  await page.locator("html[data-unreadable-colours]").waitFor();
  const lookOf = (place: Locator) =>
    place.evaluate((element) => {
      // A custom property that is not set reads as an empty string, which is how a dropped colour
      // shows.
      const style = getComputedStyle(element);
      return ["--color-border", "--filename-header-color", "font-family"].map((name) => style.getPropertyValue(name));
    });
  const [border, header, font] = await lookOf(page.locator("body"));
  // The border and the font come from the folder's style settings, while the header colour #fefefe
  // from the same file is not applied.
  expect([border, header, font]).toEqual(["#0a0b0c", "", "Wingdings"]);
  // Custom properties are inherited, so a border that differs from the body's means that the
  // question sets its own.
  const [ownBorder, , ownFont] = await lookOf(question);
  expect([ownBorder, ownFont]).not.toContain(border);
  expect(ownFont).toContain("sans-serif");

  // By the time that this one is asked for, all others would have been.
  await page.evaluate((source) => Object.assign(new Image(), { src: source }), seen("last"));
  await expect.poll(() => asked).toContain(seen("last"));
  // The whole list is compared, so one earlier request, or a second one for the last address, is
  // enough to fail.
  expect(asked).toEqual([seen("last")]);
});
