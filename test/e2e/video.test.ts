/*
 * Makes a note from a pasted transcript in the running application, then plays the part of the
 * embedded player to see which line of the note is marked.
 */
import { expect, it } from "vitest";
import { Application } from "./application";

it("makes a note of a pasted transcript, and marks in it what the video says", async () => {
  const { page } = await Application.visit({ "Plan.md": "---\nid: plan\ntitle: Plan\n---\nText\n" });
  await page.getByRole("treeitem", { name: "Plan" }).click();
  await page.getByRole("button", { name: "More", exact: true }).click();
  await page.getByRole("menuitem", { name: "New note from a video's transcript…" }).click();
  await page.getByRole("textbox", { name: "YouTube URL" }).fill("https://youtu.be/abcdefghijk");
  await page.getByRole("textbox", { name: "Title" }).fill("A talk");
  await page.getByRole("textbox", { name: "Or paste the transcript" }).fill("0:00\nSeeds sleep.\n1:05\nThen it rains.");
  await page.getByRole("button", { name: "Create note" }).click();

  await page.getByText("Then it rains.").waitFor();
  await page.getByRole("button", { name: "Watch video" }).click();
  // What the platform's player tells of itself, without the platform.
  await page.getByTitle("YouTube video").evaluate((frame: HTMLIFrameElement) => {
    // Second 70 lies behind the stamp 1:05, which is 60 + 5 = 65, so the later of the two lines
    // has to be marked and "Seeds sleep." must not be.
    const data = { event: "infoDelivery", info: { playerState: 1, currentTime: 70 } };
    // The message carries the frame's own window as its source, as one posted from inside the
    // frame would.
    window.dispatchEvent(new MessageEvent("message", { data, source: frame.contentWindow }));
  });
  const said = page.locator(".cm-watch-follow-line");
  await expect.poll(() => said.allInnerTexts()).toEqual([expect.stringContaining("Then it rains.")]);
  await page.getByRole("button", { name: "Watch video" }).click();
  await expect.poll(() => said.count()).toBe(0);
});
