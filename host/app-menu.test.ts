/*
 * Installs the menu with stubs in place of the system's parts and inspects the menus that it hands
 * over. `install` returns those menus, a search by label, and the stubs that the clicks end up in.
 */
import { expect, it, vi } from "vitest";
import { installAppMenu } from "./app-menu";
import type { Menu } from "./platform/ports";

function install(platform: string, onCheckForUpdates?: () => void) {
  let menus: readonly Menu[] = [];
  const logger = { directory: "/data/logs", warn: vi.fn() };
  // A text that isn't empty stands for a failure, so each click on the logs item fails here.
  const shell = { openPath: vi.fn(async () => "No such folder") };
  const developerTools = { toggle: vi.fn() };
  installAppMenu({
    menu: { set: (given: readonly Menu[]) => (menus = given) },
    developerTools,
    shell,
    logger,
    platform,
    ...(onCheckForUpdates && { onCheckForUpdates }),
  } as unknown as Parameters<typeof installAppMenu>[0]);
  const find = (label: string) => {
    // Separators and items with only a role carry no label, hence the `in` check.
    for (const item of menus.flatMap((menu) => menu.items)) if ("label" in item && item.label === label) return item;
    throw new Error(`No item ${label}`);
  };
  return { menus, find, logger, shell };
}

it("has its places on each system", () => {
  const titles = (platform: string) => install(platform).menus.map((menu) => menu.label);
  expect(titles("win32")).toEqual(["File", "Edit", "View", "Window", "Help"]);
  expect(titles("darwin")).toEqual(["Quimbel", "Edit", "View", "Window", "Help"]);
  // Help is the last menu. No callback was given, so its first item is there but disabled.
  expect(install("win32").menus.at(-1)?.items[0]).toMatchObject({ label: "Check for Updates…", enabled: false });
});

it("checks for updates where there is a service for it", () => {
  const check = vi.fn();
  const item = install("win32", check).find("Check for Updates…");
  item.click();
  expect([item.enabled, check.mock.calls.length]).toEqual([true, 1]);
});

it("opens the folder of the logs, and notes a failure", async () => {
  const { find, logger, shell } = install("linux");
  find("Open Logs Folder").click();
  expect(shell.openPath).toHaveBeenCalledWith("/data/logs");
  // `click` isn't awaited, and the warning comes only after `openPath` has answered, so the test
  // waits for it.
  await vi.waitFor(() => expect(logger.warn).toHaveBeenCalledWith("open_logs_folder_failed"));
});
