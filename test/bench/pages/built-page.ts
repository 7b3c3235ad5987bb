import { build } from "esbuild";
import { chromium, type Page } from "playwright-core";
import { findBrowser } from "../../../host/platform/find-browser";
import type { Bench } from "../bench";
import { withoutFonts } from "./without-fonts";

export interface BuiltPage {
  /** Of its script, `test/bench/pages/<name>.ts`. */
  readonly name: string;
  readonly body?: string;
  /** Packages that the page never comes to need. */
  readonly external?: string[];
}

/** Runs the work with a page that holds a script and its styles. */
export async function withBuiltPage(
  bench: Bench,
  { name, body = "<body></body>", external = [] }: BuiltPage,
  work: (page: Page) => Promise<void>,
): Promise<void> {
  const executablePath = findBrowser();
  if (!executablePath) throw new Error("There is no browser to measure.");
  const outdir = await bench.folder();
  const entryPoints = [`test/bench/pages/${name}.ts`];
  const options = { bundle: true, minify: true, format: "iife", logLevel: "error", loader: withoutFonts } as const;
  await build({ ...options, entryPoints, outdir, external });
  // Frames on demand: otherwise everything waits for the screen's next one.
  const args = ["--disable-gpu-vsync", "--disable-frame-rate-limit"];
  const browser = await chromium.launch({ executablePath, args });
  try {
    const page = await browser.newPage({ viewport: { width: 1280, height: 800 } });
    await page.setContent(body);
    await page.addStyleTag({ path: `${outdir}/${name}.css` });
    await page.addScriptTag({ path: `${outdir}/${name}.js` });
    await work(page);
  } finally {
    await browser.close();
  }
}
