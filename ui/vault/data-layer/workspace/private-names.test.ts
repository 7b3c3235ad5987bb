import { expect, it } from "vitest";
import { noteText, openTestVault } from "../test-vault";

const files = {
  "Team/Sub/Diary.md": noteText("diary", "Diary", "## Monday\n\n![[doctor.pdf]]", "private: true\n"),
  "Team/Sub/doctor.pdf": "",
  "Team/Sub/Menu.md": noteText("menu", "Menu", "## Soup"),
  "Team/Plan.md": noteText(
    "plan",
    "Plan",
    "[[Sub/Diary#Monday]] [it](Sub/Diary.md#monday) [[doctor.pdf]] [[Sub/Menu#Soup]]",
  ),
  "Own.md": noteText("own", "Own", "[[Sub/Diary#Monday]] [[doctor.pdf]]"),
};

async function openShared() {
  const vault = await openTestVault(files, { listSharedFolders: async () => ["Team"] });
  const isPrivate = async (path: string) => (/doctor|xray/.test(path) ? ("secret" as const) : undefined);
  vault.data.setFileMarks({ sharedFolders: ["Team"], markOf: isPrivate, keepSecret: async () => {} });
  const bodyOf = async (path: string) => (await vault.text(path))!.split("---\n").at(-1)!.trim();
  return { ...vault, bodyOf };
}

it("tells others nothing of what private files are called by now, or say", async () => {
  const { data, bodyOf } = await openShared();
  await data.update("diary", {}, "## Monday, doctor\n\n![[doctor.pdf]]");
  await data.update("menu", {}, "## Salad");
  await data.renameVaultFile("Team/Sub/doctor.pdf", "xray.pdf");
  await data.renameFolder("Team/Sub", "Divorce");
  expect(await bodyOf("Team/Plan.md")).toBe(
    "[[Sub/Diary#Monday]] [it](Sub/Diary.md#monday) [[doctor.pdf]] [[Divorce/Menu#Salad]]",
  );
  expect(await bodyOf("Own.md")).toBe("[[Divorce/Diary#Monday, doctor]] [[xray.pdf]]");
});

it("lets links of others follow a private note once somebody has said so", async () => {
  const { data, bodyOf } = await openShared();
  await data.rename("diary", "Journal", { tellsOthers: true });
  expect(await bodyOf("Team/Plan.md")).toContain("[[Sub/Journal#Monday]] [it](Sub/Journal.md#monday)");
});
