import { writeFile } from "node:fs/promises";
import path from "node:path";
import { expect, it } from "vitest";
import { applyFavouritesEdit } from "../../ui/vault/favourites/edit";
import { emptyFavouritesDocument, parseFavourites } from "../../ui/vault/favourites/replica";
import { pickVault } from "../driven-application";
import { Application } from "./application";

const SQUARE = '<svg xmlns="http://www.w3.org/2000/svg" width="40" height="30"><rect width="40" height="30"/></svg>';

function favourites(...items: readonly object[]): Uint8Array {
  const empty = emptyFavouritesDocument();
  const { revision, groups } = parseFavourites(empty);
  return applyFavouritesEdit(empty, { baseRevision: revision, next: { version: 2, groups, items: items as never } });
}

it("shows what the vault holds beside its notes, and keeps it", async () => {
  const application = await Application.start({
    files: {
      "Trip.md": "---\nid: trip\ntitle: Trip\ntype: journey\nWeather: mild\n---\n![[square.svg]]\n\n$\\place$\n",
      "assets/square.svg": SQUARE,
      ".quimbel/math-macros.tex": "\\newcommand{\\place}{Oslo}",
      ".quimbel/note-types.json": '{"journey":{"label":"Journey","properties":[]}}',
      ".quimbel/property-defs.json": JSON.stringify({
        Weather: {
          type: "text",
          conditionalFormatting: { rules: [{ operator: "contains", value: "mild", style: { color: "#ff0000" } }] },
        },
      }),
      ".quimbel/style-settings.json": '{"lineHeight":"1.9"}',
      ".quimbel/vault-name.json": '{"version":1,"name":"Family"}',
      ".quimbel/favourites.json": favourites({ id: "trip", displayName: "Summer plans" }),
    },
  });
  const { page, vault } = application;
  const row = (name: string) => application.page.getByRole("treeitem", { name });
  await pickVault(page);

  await page.getByRole("button", { name: "Family" }).waitFor();
  await row("Trip").click();
  const picture = page.locator(".cm-image-embed-img");
  await expect.poll(() => picture.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(40);
  await page.locator(".katex", { hasText: "Oslo" }).waitFor();
  await writeFile(path.join(vault, ".quimbel/math-macros.tex"), "\\newcommand{\\place}{Rome}");
  await page.locator(".katex", { hasText: "Rome" }).waitFor();

  await page.getByText("Journey").first().waitFor();
  const weather = page.locator(".prop-field-display", { hasText: "mild" });
  await expect.poll(() => weather.evaluate((value) => getComputedStyle(value).color)).toBe("rgb(255, 0, 0)");

  const lineHeight = () =>
    page.evaluate(() => getComputedStyle(document.documentElement).getPropertyValue("--settings-line-height"));
  await expect.poll(lineHeight).toBe("1.9");
  await writeFile(path.join(vault, ".quimbel/style-settings.json"), '{"lineHeight":"2.1"}');
  await expect.poll(lineHeight).toBe("2.1");

  await row("assets").click();
  await row("assets").click({ button: "right" });
  await page.getByRole("menuitem", { name: "New Collection" }).click();
  await page.keyboard.type("Reading");
  await page.keyboard.press("Enter");
  await row("Reading").waitFor();
  await row("Trip").dragTo(row("Reading"));
  await expect.poll(() => row("Trip").count()).toBe(2);

  await page.keyboard.press("Control+k");
  await page.keyboard.type("summer");
  await page.getByRole("option", { name: "Summer plans" }).waitFor();
  await page.keyboard.press("Escape");

  await application.restart();
  // The Collection is still open.
  await expect.poll(() => row("Trip").count()).toBe(2);
  await application.page.getByRole("treeitem", { name: "Open Journey: Trip", exact: true }).waitFor();
});
