/*
 * Hashes the inline script of each page as it lies on disk and expects the page's policy to name
 * that digest, so a changed script fails here until its digest follows.
 */
import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import { expect, it } from "vitest";
import { EMAIL_FRAME_POLICIES } from "./email-frame";

it.each(Object.entries(EMAIL_FRAME_POLICIES))("%s may run the script that it holds, and no other", (page, policy) => {
  const [, script = ""] = /<script>(.*)<\/script>/s.exec(readFileSync(`ui/public/${page}`, "utf8")) ?? [];
  const digest = createHash("sha256").update(script).digest("base64");
  expect(policy).toContain(`script-src 'sha256-${digest}';`);
  expect(policy).toContain("default-src 'none';");
});
