import { expect, it } from "vitest";
import { Application } from "./application";
import { savedViewsFile } from "./saved-views-file";

const note = (title: string, number: number) =>
  `---\nid: ${title}\ntitle: ${title}\nHours: ${number}\nFee: ${number}\n---\n`;
const table = {
  type: "table",
  columns: [{ key: "title" }, { key: "Hours", footer: "sum" }, { key: "Fee", footer: "sum" }],
};

it("takes back each number that it shows, in every language", async () => {
  const application = await Application.visit({
    "Plan.md": note("Plan", 1),
    "Rest.md": note("Rest", 1233),
    ".quimbel/property-defs.json": '{"Hours":{"type":"number","decimals":1}}',
    ".quimbel/saved-views.json": savedViewsFile("Work", "has:Hours", table),
  });
  const { page } = application;
  const devices = await page.context().newCDPSession(page);
  let expected = 1;
  for (const [locale, shown] of [
    ["en-US", "1,234"],
    ["de-DE", "2.467"],
    ["fr-FR", "3 700"],
    ["ja-JP", "4,933"],
    ["ar-EG", "٦٬١٦٦"],
    ["sv-SE", "7 399"],
  ] as const) {
    await devices.send("Emulation.setLocaleOverride", { locale });
    await page.getByRole("treeitem", { name: "Rest" }).click();
    await page.getByRole("treeitem", { name: "Work" }).click();
    expected += 1233;
    for (const key of ["Hours", "Fee"]) {
      const total = page.locator(`tfoot [data-col-key="${key}"]`);
      await expect.poll(async () => (await total.textContent())?.replace(/\s/g, " ")).toContain(shown);
      await page.locator(`.quimbel-search-data-row:has-text("Plan") [data-col-key="${key}"]`).click();
      await page.keyboard.press("Control+A");
      if (key === "Hours") await page.keyboard.type(shown);
      else {
        // With the blanks and marks that the language has there.
        await total.evaluate((cell) => navigator.clipboard.writeText(cell.textContent.replace("Sum", "")));
        await page.keyboard.press("Control+V");
      }
      await page.keyboard.press("Enter");
      await expect.poll(() => application.read("Plan.md")).toContain(`${key}: ${expected}\n`);
    }
  }
});

it("takes a decimal comma in the fields of a habit, and keeps what it can't read", async () => {
  const schedule = { version: 1, kind: "daily", timezone: "UTC", start: "2020-01-01", pausedUntil: null };
  const application = await Application.visit({
    "Run.md": `---\nid: h\ntype: habit\ntitle: Run\nhabitQuantity: 1\nhabitSchedule: ${JSON.stringify(schedule)}\n---\n`,
  });
  const { page } = application;
  await page
    .getByRole("button", { name: /^Habits/ })
    .first()
    .click();
  await page.getByRole("button", { name: "Expand Run" }).click();
  await page.getByRole("button", { name: "Edit details" }).click();
  const dialog = page.getByRole("dialog");
  await dialog.getByLabel("Quantity").click();
  await page.keyboard.press("Control+A");
  await page.keyboard.type("2,5 km");
  await page.keyboard.press("Enter");
  await dialog.getByText("Enter how much, as a number.").waitFor();
  expect(await dialog.getByLabel("Quantity").inputValue()).toBe("2,5 km");
  for (let sign = 0; sign < 3; sign += 1) await page.keyboard.press("Backspace");
  await page.keyboard.press("Enter");
  await expect.poll(() => application.read("Run.md")).toContain("habitQuantity: 2.5\n");

  await page.locator(".habit-strip [data-today]").first().click();
  await dialog.getByLabel("How much").fill("3,5");
  await page.keyboard.press("Enter");
  await expect.poll(() => application.read("Run.md")).toContain("value: 3.5\n");
});
