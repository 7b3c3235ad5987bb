/*
 * Two ways to deliver an e-mail, both made from the same text by messageOf. The functions they
 * return come back at once, and failures that show later go to onError.
 */
import { spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { mkdir, writeFile } from "node:fs/promises";
import path from "node:path";
import type { Mail, SendMail } from "./mail";

export interface SenderOptions {
  readonly from: string;
  /** Told when an e-mail can't be sent. Its text isn't in it. */
  onError(error: unknown): void;
}

/** Puts e-mails into a folder, where whoever runs the server finds their links. */
export function mailToFiles(folder: string, { from, onError }: SenderOptions): SendMail {
  return (mail) => {
    // Colons aren't allowed in file names on Windows, so 12:30:05 becomes 12-30-05. The random
    // part keeps apart two e-mails of the same millisecond.
    const name = `${new Date().toISOString().replaceAll(":", "-")}-${randomUUID().slice(0, 8)}.eml`;
    mkdir(folder, { recursive: true })
      .then(() => writeFile(path.join(folder, name), messageOf(mail, from), { mode: 0o600 }))
      .catch(onError);
  };
}

/** Hands e-mails to a program that is called like `sendmail`. */
export function mailToProgram(program: string, { from, onError }: SenderOptions): SendMail {
  return (mail) => {
    // `--` ends the options, so an address that begins with a dash isn't read as one. With `-i`, a
    // line with a single dot doesn't end the message.
    const child = spawn(program, ["-i", "--", mail.to], { stdio: ["pipe", "ignore", "ignore"] });
    child.on("error", onError);
    child.on("exit", (code) => {
      if (code !== 0) onError(new Error(`${program} ended with ${code}, and an e-mail wasn't sent.`));
    });
    // A program that quits early breaks the pipe, and without a listener that error would end the
    // server.
    child.stdin.on("error", () => {});
    child.stdin.end(messageOf(mail, from));
  };
}

function messageOf({ to, subject, text }: Mail, from: string): string {
  const headers = {
    From: `Quimbel <${from}>`,
    To: to,
    Subject: subject,
    Date: new Date().toUTCString().replace("GMT", "+0000"),
    "Message-ID": `<${randomUUID()}@${from.split("@").at(-1)}>`,
    "MIME-Version": "1.0",
    "Content-Type": "text/plain; charset=utf-8",
    "Content-Transfer-Encoding": "8bit",
    "Auto-Submitted": "auto-generated",
  };
  const lines = Object.entries(headers).map(([name, value]) => `${name}: ${value}`);
  return `${lines.join("\n")}\n\n${text}`;
}
