import os from "node:os";
import path from "node:path";
import { pathToFileURL } from "node:url";
import { harmlessMailLink } from "../../shared/links/mail-links";
import { defaultApplicationName } from "./default-application";
import type { FolderPicker, FolderQuestion, Shell } from "./ports";
import { type RunProgram, runProgram } from "./run-program";

/** Asks for a folder with the system's own dialog. */
export function createFolderPicker(run: RunProgram = runProgram, platform: string = process.platform): FolderPicker {
  let asking = false;
  return {
    async pickFolder(question) {
      // The window stays awake behind the dialog; whoever clicks there again already has a question to answer.
      if (asking) return null;
      asking = true;
      try {
        return await ask(question);
      } finally {
        asking = false;
      }
    },
  };

  async function ask(question: FolderQuestion): Promise<string | null> {
    for (const [file, args] of folderDialogs(platform, question)) {
      const result = await run(file, args);
      if (!result) continue;
      // Names may end in spaces; only the line's end belongs to the program.
      const chosen = result.output.replace(/\r?\n$/, "");
      if (result.code !== 0 || chosen === "") return null;
      // "E:" alone names no folder.
      return chosen.length > 1 ? chosen.replace(/(?<!^[a-z]:)[/\\]$/i, "") : chosen;
    }
    throw new Error("No program for choosing a folder is installed. Install zenity or kdialog.");
  }
}

function folderDialogs(
  platform: string,
  { title, message, defaultPath }: FolderQuestion,
): (readonly [string, string[]])[] {
  const question = message ? `${title}\n${message}` : title;
  if (platform === "darwin") {
    const script = [
      "on run argv",
      "if (count of argv) > 1 then",
      "return POSIX path of (choose folder with prompt (item 1 of argv) default location POSIX file (item 2 of argv))",
      "end if",
      "return POSIX path of (choose folder with prompt (item 1 of argv))",
      "end run",
    ];
    const given = [question, ...(defaultPath ? [defaultPath] : [])];
    return [["osascript", [...script.flatMap((line) => ["-e", line]), ...given]]];
  }
  if (platform === "win32") {
    const quote = (text: string) => `'${text.replaceAll("'", "''")}'`;
    const script = [
      "[Console]::OutputEncoding = [Text.Encoding]::UTF8",
      "Add-Type -AssemblyName System.Windows.Forms",
      "$dialog = New-Object System.Windows.Forms.FolderBrowserDialog",
      `$dialog.Description = ${quote(question)}`,
      ...(defaultPath ? [`$dialog.SelectedPath = ${quote(defaultPath)}`] : []),
      "if ($dialog.ShowDialog() -eq 'OK') { $dialog.SelectedPath } else { exit 1 }",
    ];
    return [["powershell", ["-NoProfile", "-STA", "-Command", script.join("; ")]]];
  }
  // They would begin in the folder from which the application was started.
  const start = path.join(defaultPath ?? os.homedir(), "/");
  return [
    ["zenity", ["--file-selection", "--directory", `--title=${title}`, `--filename=${start}`]],
    ["kdialog", ["--title", title, "--getexistingdirectory", start]],
  ];
}

/** Opens files and addresses with the system's default applications. */
export function createShell(run: RunProgram = runProgram, platform: string = process.platform): Shell {
  const opener = platform === "darwin" ? "open" : "xdg-open";
  // Some desktops keep the opener running for as long as the application that it has started.
  const opened = { settledAfterMs: 2_000 };
  const open = async (target: string): Promise<string> => {
    if (platform === "win32") {
      // Explorer reports failure even when it has opened the file.
      const result = await run("explorer", [target], opened);
      return result ? "" : "The file could not be opened.";
    }
    const result = await run(opener, [target], opened);
    if (!result) return `The program ${opener} is not installed.`;
    return result.code === 0 ? "" : (FAILURES[result.code] ?? "The file could not be opened.");
  };
  return {
    openPath: open,
    applicationFor: async (mimeType) => (platform === "linux" ? defaultApplicationName(run, mimeType) : null),
    async showItemInFolder(item) {
      if (platform === "darwin") return (await run("open", ["-R", item]))?.code === 0 ? "" : "The file was not found.";
      if (platform === "win32") return (await run("explorer", [`/select,${item}`])) ? "" : "The file was not found.";
      const shown = await run("dbus-send", [
        "--session",
        "--print-reply",
        "--dest=org.freedesktop.FileManager1",
        "/org/freedesktop/FileManager1",
        "org.freedesktop.FileManager1.ShowItems",
        `array:string:${pathToFileURL(item).href.replaceAll(",", "%2C")}`,
        "string:",
      ]);
      return shown?.code === 0 ? "" : open(path.dirname(item));
    },
    async openExternal(url) {
      const problem = await open(harmlessMailLink(url));
      if (problem) throw new Error(problem);
    },
  };
}

/** What `xdg-open` means by its exit codes. */
const FAILURES: Readonly<Record<number, string>> = {
  2: "The file does not exist.",
  3: "No application is set up to open this.",
  4: "The application could not open this.",
};
