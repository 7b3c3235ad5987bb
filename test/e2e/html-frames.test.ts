/*
 * Puts HTML pages into the application's embedding frames and checks what they can reach, where
 * they can lead their frame and who gets the keys. The first two tests build the iframe by hand:
 * they answer a message from the frame with the HTML to show, sent as
 * `quimbel-embed-frame:document`, and read the refusal of a navigation from the
 * `securitypolicyviolation` event of the outer document. The other two open an HTML file of the
 * vault through the tree, as a user does.
 */
import { type AddressInfo, connect, createServer } from "node:net";
import { expect, it, onTestFinished } from "vitest";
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
    notifications: await attempt(() => new Notification("Your bank")),
  };
  parent.postMessage({ found }, "*");
  location.href = "https://example.com/?secret";
})()</script>`;

it("runs the pages of embedded files where they reach neither the notes nor the web", async () => {
  const { page } = await Application.visit({});
  // The application itself reminds people.
  expect(await page.evaluate(() => Notification.permission)).toBe("granted");
  for (const name of ["embed-frame.html", "embed-frame-trusted.html"]) {
    // This function runs in the browser and can't see variables of the test, so the address and
    // the HTML go in as arguments.
    const result = await page.evaluate(
      async ([address, html]) => {
        const frame = document.createElement("iframe");
        frame.src = `${location.origin}/${address}`;
        // Both listeners are in place before the frame is appended below, so neither its first
        // message nor an early refusal can be missed.
        const found = new Promise((resolve) => {
          window.addEventListener("message", ({ source, data }) => {
            // The second round runs in the same page, where the listener of the first is still
            // registered. Comparing the source keeps each one to its own frame.
            if (source !== frame.contentWindow) return;
            if (data.found) resolve(data.found);
            else frame.contentWindow?.postMessage({ type: "quimbel-embed-frame:document", html }, "*");
          });
        });
        // The policy of the embedding document decides where its frames may go, so the event fires
        // here and not in the frame. The probe navigates only after it has posted its findings,
        // which is why both promises can be awaited in turn.
        const refused = new Promise<string>((resolve) => {
          document.addEventListener("securitypolicyviolation", (event) => resolve(event.effectiveDirective));
        });
        document.body.append(frame);
        return { found: await found, refused: await refused };
      },
      [name, probe] as const,
    );
    // An attempt that throws is recorded by the name of its error. `ReferenceError` means that the
    // constructor doesn't exist in the frame at all, while `SecurityError` and `TypeError` come
    // from calls that exist and are refused.
    expect(result, name).toEqual({
      found: {
        parent: "SecurityError",
        bridge: "undefined",
        storage: "SecurityError",
        fetch: "TypeError",
        pages: "TypeError",
        peers: "ReferenceError",
        notifications: "ReferenceError",
      },
      refused: "frame-src",
    });
  }
});

it("connects to nobody when an embedded page presses a link of its own", async () => {
  let connections = 0;
  const server = createServer((socket) => {
    connections += 1;
    socket.destroy();
  });
  // Registered before anything can fail, so that the server is closed whatever the outcome.
  onTestFinished(() => void server.close());
  // Port 0 lets the system choose a free port, which can be read only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const { port } = server.address() as AddressInfo;
  const { page } = await Application.visit({});
  const refused = await page.evaluate(async (address) => {
    const frame = document.createElement("iframe");
    frame.src = `${location.origin}/embed-frame.html`;
    window.addEventListener("message", ({ source }) => {
      // An element's id is also a global variable of its page, so `way.click()` presses the link
      // without a user.
      const html = `<a id="way" href="${address}">out</a><script>way.click()</script>`;
      if (source === frame.contentWindow)
        source?.postMessage({ type: "quimbel-embed-frame:document", html }, { targetOrigin: "*" });
    });
    const violation = new Promise<string>((resolve) => {
      document.addEventListener("securitypolicyviolation", (event) => resolve(event.effectiveDirective));
    });
    document.body.append(frame);
    return violation;
  }, `http://127.0.0.1:${port}/?secret`);
  expect(refused).toBe("frame-src");
  // The same way leads here when nobody refuses it, so a connection would have come by now.
  await new Promise<void>((resolve) => connect(port, "127.0.0.1").on("close", () => resolve()));
  // The one connection is the test's own, made after the refusal. A second would have come from
  // the frame.
  expect(connections).toBe(1);
});

it("gives a page that an embedded one leads its frame to no more rights", async () => {
  const away = `<script>location.href = "http://quimbel.localhost/?away"</script>`;
  const { page } = await Application.visit({ "away.html": away });
  await page.getByRole("treeitem", { name: "away.html" }).click();
  // The frame has to have arrived at the new address first, or the check below would be about the
  // embedded page itself.
  await expect.poll(() => page.frames().map((frame) => frame.url())).toContain("http://quimbel.localhost/?away");
  const isReachable = (frame: HTMLIFrameElement) => frame.contentDocument !== null;
  // `contentDocument` is null when the frame's document is of another origin than the page around
  // it.
  expect(await page.locator("iframe").evaluate(isReachable)).toBe(false);
});

it("gives the application's keys back to it, once a page has no use for them", async () => {
  // Its names are its own, also those that the frame's page has used before.
  const script = `<script>const receive = "Name"; document.querySelector("input").ariaLabel = receive</script>`;
  const { page } = await Application.visit({ "a.html": `<input>${script}` });
  await page.getByRole("treeitem", { name: "a.html" }).click();
  const field = page.frameLocator("iframe").getByLabel("Name");
  await field.click();
  // Control+a has to select the text within the field: "b" then replaces "a". Had the key gone
  // elsewhere, the value would be "ab".
  for (const key of ["a", "Control+a", "b"]) await page.keyboard.press(key);
  expect(await field.inputValue()).toBe("b");
  await page.keyboard.press("Control+k");
  // While a frame has the focus, the outer document names the iframe as its active element. `body`
  // shows that the first Control+k has taken the focus out of the frame, so that the second one
  // reaches the application and opens its dialog.
  await expect.poll(() => page.evaluate(() => document.activeElement?.localName)).toBe("body");
  await page.keyboard.press("Control+k");
  await page.getByRole("dialog").waitFor();
});
