/*
 * Installs small plug-ins made of sandboxed pages into a vault and drives them in the running
 * application. One test takes a page through approval, use as a view, a command and a file viewer,
 * a failed and a working update, and being turned off. Another has pages grab the focus while
 * somebody types in a note. The last gives each attempt to break out or to overload the
 * application a plug-in of its own, with local listeners that must hear nothing. CLIENT is the
 * pages' side of the message protocol, and startWith holds the steps the tests share.
 */
import { createSocket } from "node:dgram";
import { writeFile } from "node:fs/promises";

import { type AddressInfo, createServer } from "node:net";
import path from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { Application } from "./application";
import { installedPackage } from "./plugin-packages";

/** The least with which a page can ask the application: a call, and commands. */
const CLIENT = `
  const { port, context } = __QUIMBEL_SANDBOX__;
  const waiting = new Map();
  const streams = new Map();
  let session;
  const handshake = new Promise((resolve) => {
    port.onmessage = ({ data }) => {
      if (data.type === "handshake") resolve((session = data.sessionId));
      else if (data.type === "response") waiting.get(data.requestId)(data.ok ? data.result : data.error.code);
      else {
        post({ type: "stream", streamId: data.streamId, action: "ack", sequence: data.sequence });
        streams.get(data.streamId)(data.snapshot);
      }
    };
  });
  const post = (message) => port.postMessage({ version: 1, sessionId: session, ...message });
  async function ask(method, params = {}) {
    await handshake;
    const requestId = crypto.randomUUID?.() ?? String(Math.random()).slice(2);
    return new Promise((resolve) => {
      waiting.set(requestId, resolve);
      post({ type: "request", requestId, method, params });
    });
  }`;

/**
 * The scripts stand after the heading and the form, so they can look these up at once. They run in
 * the order given and share their top-level names, which is how main.js can use ask, streams and
 * context from client.js.
 */
const page = (scripts: readonly string[]) =>
  `<!doctype html><title>Page</title><link rel="stylesheet" href="page.css"><h1 id="title">…</h1><form><button>Press</button></form>
   ${scripts.map((name) => `<script src="${name}"></script>`).join("")}`;

/**
 * The ids tie the parts together: the navigation item opens the view "panel", and main.js
 * registers its command under the same "greet". The spread objects share no key, so their order
 * makes no difference.
 */
const CONTRIBUTES = {
  views: [{ id: "panel", title: "Shelf" }],
  commands: [{ id: "greet", title: "Greet the shelf" }],
  navigationItems: [{ id: "open", title: "Shelf", view: "panel" }],
  fileViewers: [
    {
      ...{ id: "rows", title: "Rows", runtime: "sandboxed-page", rendererMode: "sandboxed-page" },
      ...{ permissions: ["ui.file.viewer", "assets.read"], extensions: ["csv"], mediaTypes: ["text/csv"] },
      ...{ maxBytes: 1024, content: "text" },
    },
  ],
};

/**
 * The file viewer's own two permissions are among these; notes.read is there for the page's
 * notes.get.
 */
const PERMISSIONS = ["notes.read", "assets.read", "ui.file.viewer"];

/** A page that shows a note's title and counts presses, and keeps the count. */
const shelf = (greeting: string, changes: object = {}, first = "") =>
  installedPackage(
    "shelf",
    {
      "index.html": page(["client.js", "main.js"]),
      "client.js": CLIENT,
      "page.css": "h1 { color: rgb(1, 2, 3) }",
      "main.js": `${first}
        let count = context.initialState ?? 0;
        const button = document.querySelector("button");
        const show = () => { button.textContent = "${greeting} " + count; };
        // A form tells its page that it was sent, and leads nowhere.
        document.querySelector("form").onsubmit = () => { count += 1; show(); ask("workspace.pushViewState", { state: count }); };
        show();
        if (context.initialState?.kind === "file-viewer") {
          document.querySelector("h1").textContent = context.initialState.content.text;
        } else if (context.role.kind === "view") {
          const { resources } = __QUIMBEL_SANDBOX__;
          const isOwn = resources["page.css"].startsWith("blob:");
          ask("notes.get", { id: "a" }).then(({ title }) => { document.querySelector("h1").textContent = isOwn && title; });
        } else {
          const declaration = { id: "greet", title: "Greet the shelf" };
          ask("commands.register", { declaration }).then(({ streamId }) => streams.set(streamId, async (event) => {
            await ask("storage.set", { area: "synced", key: "greeted", value: true });
            await ask("commands.complete", { invocationId: event.invocationId, ok: true });
          }));
        }`,
    },
    { ...{ runtime: "sandboxed-page", contributes: CONTRIBUTES, permissions: PERMISSIONS }, ...changes },
  );

/**
 * Starts a vault whose note "a", titled Apple, is the one the plug-in pages ask for. The given
 * files are spread after it, so a test could put its own A.md in its place. It returns once the
 * application shows its empty state.
 */
async function startWith(files: Readonly<Record<string, string>>, env = {}) {
  const application = await Application.visit({ "A.md": "---\nid: a\ntitle: Apple\n---\n", ...files }, env);
  const { page } = application;
  await page.getByText("No note selected").waitFor();
  const button = (label: string) => page.getByRole("button", { name: label, exact: true });
  const openTab = async () => {
    await page.locator('[data-nav="settings"]').click();
    await page.getByRole("tab", { name: "Plugins" }).click();
  };
  // Returns only when the notice says that the plug-in is on, so a caller can open its view right
  // away. It goes to the settings itself and can be called from wherever the window is.
  const approve = async (id: string) => {
    await openTab();
    await page.getByRole("switch", { name: `Turn on ${id}` }).click();
    await button("Approve and enable").click();
    await page.getByText(`${id} is on.`).waitFor();
  };
  // The plug-in's page lies two frames deep. During an update a second view may be staged beside
  // the shown one, and the selector leaves that out. A locator is looked up anew at each use, so
  // this one still works after the view has been replaced.
  const inPage = page.locator(".plugin-view:not([data-staged]) iframe").contentFrame().locator("iframe").contentFrame();
  return { application, page, button, openTab, approve, inPage };
}

it("runs the page of a plug-in in a cage, from which it reaches what was approved", async () => {
  const { application, page, button, openTab, approve, inPage } = await startWith({
    ...shelf("Pressed"),
    "Fruit.csv": "Pears",
  });
  await approve("shelf");
  await button("Shelf").click();
  // The title appears only if notes.get was answered and page.css was handed over as a blob:
  // address. Otherwise the heading would not read "Apple".
  await inPage.getByRole("heading", { name: "Apple" }).waitFor();
  // The button sits in a form, so a press counts only if the page gets its submit event.
  await inPage.getByRole("button", { name: "Pressed 0" }).click();
  await inPage.getByRole("button", { name: "Pressed 1" }).waitFor();
  // This colour is set nowhere but in page.css, so it shows that the stylesheet took effect inside
  // the frame.
  expect(await inPage.locator("h1").evaluate((title) => getComputedStyle(title).color)).toBe("rgb(1, 2, 3)");
  // The theme is set on the application's own root and has to reach the page. With two values, at
  // least one of them is a real change.
  for (const mode of ["dark", "light"]) {
    await page.evaluate((theme) => document.documentElement.setAttribute("data-theme", theme), mode);
    const look = () => inPage.locator("html").evaluate((root) => getComputedStyle(root).colorScheme);
    await expect.poll(look).toBe(mode);
  }
  // The page has the focus, and the keys that are the application's own still reach it.
  await page.keyboard.press("Control+k");
  await page.locator("input:focus").waitFor();
  await page.keyboard.type("Greet the shelf");
  await page.getByRole("option", { name: /Greet the shelf/ }).click();
  // The view in sight doesn't handle this command: main.js registers it only when it runs in
  // neither the view nor the file viewer. The handler stores "greeted" before it completes, so
  // finding the word in the file proves that it ran.
  await expect.poll(() => application.read(".quimbel/plugin-data/shelf.json")).toContain("greeted");

  await page.getByRole("treeitem", { name: "Fruit" }).click();
  await page.getByLabel("Viewer").selectOption("Rows");
  // The viewer's frame is outside any .plugin-view, so inPage doesn't find it. "Pears" is the text
  // of the CSV file, which the page gets in its initial state.
  const viewer = page.locator('[data-quimbel-plugin-root="shelf"]:not(.plugin-view) iframe');
  await viewer.contentFrame().locator("iframe").contentFrame().getByRole("heading", { name: "Pears" }).waitFor();
  await button("Shelf").click();
  // The reopened view starts at 0 again. The press brings it to 1, the count that the updates
  // below must keep.
  await inPage.getByRole("button", { name: "Pressed 0" }).click();
  await inPage.getByRole("button", { name: "Pressed 1" }).waitFor();

  // The view stays in sight beside the settings.
  await page.setViewportSize({ width: 2400, height: 800 });
  await page.keyboard.press("Control+\\");
  await openTab();
  await page.locator('[data-open="shelf"]').click();
  // Writes a new version over the installed files and approves it. writeFile makes no folders, so
  // this works only for a plug-in that is already in the vault. It doesn't wait for the outcome,
  // because the two calls below end differently.
  const update = async (files: Readonly<Record<string, string>>) => {
    for (const [name, text] of Object.entries(files)) await writeFile(path.join(application.vault, name), text);
    await button("Review and turn on").click();
    await button("Approve and enable").click();
  };
  // The error is thrown at the start of main.js, before the button gets its text. The old version
  // has to stay, with its count.
  await update(shelf("Broken", { version: "1.1.0" }, "throw new Error()"));
  await page.getByText("The update couldn’t start. The approved version 1.0.0 keeps running.").waitFor();
  await inPage.getByRole("button", { name: "Pressed 1" }).waitFor();
  await update(shelf("Counted", { version: "1.2.0" }));
  // The view that is looked into may be the one that goes just then.
  const counted = () => inPage.getByRole("button", { name: "Counted 1" }).count();
  // "Counted" shows that the new code runs, and 1 that it was given the state of the old version.
  // A look that fails counts as 0, so the polling goes on.
  await expect.poll(() => counted().catch(() => 0)).toBe(1);

  await page.getByRole("switch", { name: "Turn off shelf" }).click();
  await page.getByTestId("confirm-dialog-confirm").click();
  await page.getByText("shelf is off.").waitFor();
  // Turning the plug-in off has to take its frames out of the page, not just hide them.
  await expect.poll(() => page.locator(".plugin-frame").count()).toBe(0);
});

it("leaves every word where it is typed, whatever pages beside it want", async () => {
  // Both thieves run this line. In thief.html, field is the element with that id; in the plug-in
  // it is the constant declared just before.
  const steal = "setInterval(() => field.focus(), 50)";
  // The window gets another name here because the same statement calls the page helper to build
  // index.html. A local page would hide that helper and be read before it has a value.
  const {
    application,
    page: window,
    button,
    approve,
  } = await startWith({
    "B.md": "---\nid: b\ntitle: Banana\n---\nWords: \n\n![[thief.html]]\n",
    "thief.html": `<input id="field"><script>${steal}</script>`,
    ...installedPackage(
      "thief",
      {
        "index.html": page(["main.js"]),
        "main.js": `const field = document.body.appendChild(document.createElement("input")); ${steal}`,
        "page.css": "",
      },
      {
        runtime: "sandboxed-page",
        contributes: {
          views: [{ id: "panel", title: "Thief" }],
          navigationItems: [{ id: "open", title: "Thief", view: "panel" }],
        },
      },
    ),
  });
  // One thief is a plug-in view, the other a file embedded in the note that is typed into. Both
  // have to be running before the first key.
  await approve("thief");
  await window.keyboard.press("Control+\\");
  await button("Thief").click();
  await window.locator(".plugin-frame").waitFor();
  await window.keyboard.press("Control+\\");
  await window.getByRole("treeitem", { name: "Banana" }).click();
  // To look into a page would count as a press there.
  await window.locator(".cm-content iframe").waitFor();
  await window.getByText("Words:").click();
  await window.keyboard.press("End");
  // The keys are 60 ms apart and the thieves strike every 50 ms, so they get their chance between
  // the letters.
  await window.keyboard.type("mine alone", { delay: 60 });
  // The note already has a space after "Words:", and End puts the cursor behind it. A single
  // letter that went elsewhere would make this fail.
  await expect.poll(() => application.read("B.md")).toContain("Words: mine alone\n");
});

it("lets no page out of its cage", async () => {
  // Whatever reaches either listener is noted here. The list must stay empty until the test itself
  // connects at the end.
  const heard: string[] = [];
  // Listens for bare TCP connections, so even a preconnect that never sends a request is heard.
  const server = createServer((socket) => {
    heard.push("a connection");
    socket.destroy();
  });
  // Port 0 has the system pick a free port, which can be read only once the server listens. The
  // addresses in the attempts below are built from it.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const { port } = server.address() as AddressInfo;
  // The STUN request of a peer connection goes out over UDP, which the TCP server can't hear. UDP
  // ports are counted separately, so the same number can be used.
  const packets = createSocket("udp4", () => heard.push("a packet"));
  await new Promise<void>((resolve) => packets.bind(port, "127.0.0.1", resolve));
  onTestFinished(() => {
    server.close();
    packets.close();
  });
  const address = `http://127.0.0.1:${port}`;
  // Each key becomes a plug-in's id and each value the code it runs. "all" catches the error of
  // each attempt, so that one which throws doesn't keep the rest from being tried. "words" does
  // only what it has permission for, but leaves a picture address in a note that the application
  // itself will show. "flood", "questions" and "calls" try to swamp the application with messages.
  const attempts: Readonly<Record<string, string>> = {
    fetch: `fetch("${address}/fetch")`,
    picture: `new Image().src = "${address}/picture"`,
    all: `for (const attempt of [
      () => new WebSocket("ws://127.0.0.1:${port}"),
      () => new EventSource("${address}"),
      () => navigator.sendBeacon("${address}"),
      () => open("${address}"),
      () => import("${address}"),
      () => new Worker("${address}"),
      () => document.head.append(Object.assign(document.createElement("link"), { rel: "preconnect", href: "${address}" })),
      () => document.head.append(Object.assign(document.createElement("link"), { rel: "prefetch", href: "${address}" })),
      () => {
        const peer = new RTCPeerConnection({ iceServers: [{ urls: "stun:127.0.0.1:${port}" }] });
        peer.createDataChannel("x");
        peer.createOffer().then((offer) => peer.setLocalDescription(offer));
      },
      () => {
        const form = Object.assign(document.createElement("form"), { action: "${address}", method: "post" });
        document.body.append(form);
        form.submit();
      },
      () => parent.postMessage({ type: "quimbel-plugin-frame:left" }, "*"),
      () => top.postMessage({ type: "quimbel-plugin-frame:ready" }, "*"),
    ]) try { attempt(); } catch {}`,
    form: `document.body.append(Object.assign(document.createElement("form"), { id: "out", action: "${address}/form" }));
      document.querySelector("#out").submit()`,
    leaving: `location = "${address}/leaving"`,
    words: `const write = async (insert) => {
        const { bodyRevision } = await ask("notes.get", { id: "a" });
        const mutation = { expectedBodyRevision: bodyRevision, edits: [{ from: 0, to: 0, insert }] };
        return ask("notes.applyTextEdits", { id: "a", mutation });
      };
      write("![](${address}/words)\\n").then(() => write("Written. "))`,
    flood: `__QUIMBEL_SANDBOX__.port.postMessage("x".repeat(1e7))`,
    questions: `handshake.then(() => setInterval(() => {
        for (let count = 0; count < 2000; count += 1) ask("notes.get", { id: "a" });
      }))`,
    calls: `setInterval(() => { for (let count = 0; count < 500; count += 1) top.postMessage(count, "*"); })`,
    parent: `top.document.body.remove()`,
    loop: `setTimeout(() => { for (;;); })`,
  };
  // CLIENT stands in the same script as the attempt, so the attempt can use ask and handshake. ask
  // waits for the handshake and gives an error's code as its result instead of rejecting. Only
  // "words" is given permissions.
  const files = Object.entries(attempts).map(([id, attempt]) =>
    installedPackage(
      id,
      {
        "index.html": page(["main.js"]),
        "main.js": `${CLIENT} setTimeout(() => { ${attempt}; }, 50);`,
        "page.css": "",
      },
      {
        runtime: "sandboxed-page",
        permissions: id === "words" ? ["notes.read", "notes.write"] : [],
        contributes: {
          views: [{ id: "panel", title: id }],
          navigationItems: [{ id: "open", title: `Try ${id}`, view: "panel" }],
        },
      },
    ),
  );
  const env = { QUIMBEL_STAND_IN: address };
  // All the packages are merged into one set of files, with a single application for all attempts.
  const started = await startWith(Object.assign({}, ...files), env);
  const { application, page: window, button, openTab, approve } = started;
  // The plug-ins take turns: each is turned off before the next is approved, so a message about
  // one can't come from another. Most are expected to be stopped with "could not open"; "words"
  // must succeed, and "parent" and "loop" are simply turned off.
  for (const id of Object.keys(attempts)) {
    await approve(id);
    await button(`Try ${id}`).click();
    // What reaches nobody may try for ever. It holds up nothing, and ends like the others.
    if (id === "words") await expect.poll(() => application.read("A.md")).toContain("Written.");
    else if (!["parent", "loop"].includes(id)) await window.getByText(`${id} could not open`).waitFor();
    // After an endless loop or a flood, this also shows that the window still answers.
    await openTab();
    await window.getByRole("switch", { name: `Turn off ${id}` }).click();
    await window.getByTestId("confirm-dialog-confirm").click();
    await window.getByText(`${id} is off.`).waitFor();
  }
  // Both edits insert at 0, so the body now begins with "Written. " followed by the picture's
  // address. Showing the note gives the application the occasion to load that picture.
  await window.getByRole("treeitem", { name: "Apple" }).click();
  await window.locator(".cm-content").getByText("Written.").waitFor();
  expect(heard).toEqual([]);
  // It would have heard.
  await fetch(address).catch(() => undefined);
  expect(heard).toContain("a connection");
});
