/*
 * Follows the pictures of one note from a missing file to a pasted image, in steps that build on
 * each other. The embedded file is first absent, then written, replaced on disk and resized with
 * the mouse, and the note is read back to see the width. The name that this first picture holds is
 * also what makes the pasted one get another.
 */
import { writeFile } from "node:fs/promises";
import { expect, it } from "vitest";
import { Application } from "./application";

const note = "---\nid: trip\ntitle: Trip\n---\n![[lake.png]]\n\nEnd";

it("shows pictures of the vault, resizes them and takes pasted ones", async () => {
  const application = await Application.visit({ "Trip.md": note });
  const { page } = application;
  // Gives the PNG as bare base64, without the prefix of the data URL, since both `writeFile` and
  // `atob` take it that way.
  const draw = (width: number) =>
    page.evaluate((size) => {
      const canvas = Object.assign(document.createElement("canvas"), { width: size, height: 200 });
      return canvas.toDataURL("image/png").split(",")[1]!;
    }, width);
  const picture = await draw(400);
  await page.getByRole("treeitem", { name: "Trip" }).first().click();
  const text = page.getByRole("textbox", { name: "Note text" });
  await text.getByText("Image not found: lake.png").waitFor();
  await writeFile(`${application.vault}/lake.png`, picture, "base64");

  const image = text.getByRole("img", { name: "lake.png" });
  await image.hover();
  await writeFile(`${application.vault}/lake.png`, await draw(420), "base64");
  // The new picture has the same name but is 420 wide instead of 400, so the width tells that the
  // file was loaded again.
  await expect.poll(() => image.evaluate((element) => element.clientWidth)).toBe(420);
  const handle = text.locator(".cm-image-embed-resize-handle");
  await handle.hover({ position: { x: 5, y: 5 } });
  const place = (await handle.boundingBox())!;
  // The point at which the pointer already hovers. Dragging it 100 to the left makes 420 − 100 =
  // 320, the width expected in the note.
  const [x, y] = [place.x + 5, place.y + 5];
  await page.mouse.down();
  await page.mouse.move(x - 100, y, { steps: 3 });
  await page.mouse.up();
  await expect.poll(() => application.read("Trip.md")).toContain("![[lake.png|320]]");

  await text.getByText("End").click();
  await page.evaluate((data) => {
    const bytes = Uint8Array.from(atob(data), (sign) => sign.charCodeAt(0));
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File([bytes], "image.png", { type: "image/png" }));
    const event = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true });
    document.activeElement!.dispatchEvent(event);
  }, picture);
  await page.getByRole("textbox", { name: "Name this image" }).fill("lake");
  await page.keyboard.press("Enter");
  await text.getByRole("img", { name: "lake-2.png" }).waitFor();
  // "lake" is taken by the first picture, so the name that was typed gets a number.
  await expect.poll(() => application.read("Trip.md")).toContain("End\n![[lake-2.png]]");
  expect(await application.read("assets/lake-2.png")).not.toBeNull();
});
