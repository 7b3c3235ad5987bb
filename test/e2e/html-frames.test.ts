import { expect, it } from "vitest";
import { Application } from "./application";

/** Tries everything that a page could use to reach the notes or to send away what it knows. */
const probe = `<script>(async () => {
  const attempt = async (work) => { try { return String(await work()); } catch (error) { return error.name; } };
  const found = {
    parent: await attempt(() => parent.quimbel),
    bridge: typeof window.quimbel,
    storage: await attempt(() => localStorage.length),
    fetch: await attempt(() => fetch("https://example.com")),
    pages: await attempt(() => fetch(location.href)),
    peers: await attempt(() => new RTCPeerConnection()),
  };
  parent.postMessage({ found }, "*");
  location.href = "https://example.com/?secret";
})()</script>`;

it("runs the pages of embedded files where they reach neither the notes nor the web", async () => {
  const { page } = await Application.start();
  await page.getByRole("button", { name: "Get started" }).waitFor();
  for (const name of ["embed-frame.html", "embed-frame-trusted.html"]) {
    const result = await page.evaluate(
      async ([address, html]) => {
        const frame = document.createElement("iframe");
        frame.src = `${location.origin}/${address}`;
        const found = new Promise((resolve) => {
          window.addEventListener("message", ({ source, data }) => {
            if (source !== frame.contentWindow) return;
            if (data.found) resolve(data.found);
            else frame.contentWindow?.postMessage({ type: "quimbel-embed-frame:document", html }, "*");
          });
        });
        const refused = new Promise<string>((resolve) => {
          document.addEventListener("securitypolicyviolation", (event) => resolve(event.effectiveDirective));
        });
        document.body.append(frame);
        return { found: await found, refused: await refused };
      },
      [name, probe] as const,
    );
    expect(result, name).toEqual({
      found: {
        parent: "SecurityError",
        bridge: "undefined",
        storage: "SecurityError",
        fetch: "TypeError",
        pages: "TypeError",
        peers: "ReferenceError",
      },
      refused: "frame-src",
    });
  }
});
