/*
 * Compares an agent's browser tools with plain Playwright at the same task: open a page, look at
 * it, fill in a name, press a button and see the greeting. A loopback server gives both the same
 * page, and the two take turns for fifteen rounds in browsers that stay open throughout. Starting
 * the browsers and opening the tabs happens before the first clock starts.
 */
import { chromium } from "playwright-core";
import { startLoopbackProxy } from "../tools/loopback-proxy";
import { startAgentBrowser, type AgentBrowser } from "../tools/testing/agent-browser";
import { startLoopbackServer } from "../tools/testing/loopback-server";
import { installedBrowser } from "./installed-browser";
import type { Measurement } from "./measurement";

const rounds = 15;
/**
 * Sixty links give each look at the page a fair number of elements to go through.
 */
const links = Array.from({ length: 60 }, (_, index) => `<li><a href="/${index}">第 ${index} 篇文章</a></li>`).join("");
/**
 * Must agree with what the page's button writes: the name "第 3 位" has to come out as "你好，第 3 位".
 */
const greeting = (round: number) => `你好，第 ${round} 位`;
const site = `<!doctype html><meta charset="utf-8"><title>签到</title><ul>${links}</ul>
  <label>名字 <input></label> <button onclick="answer.textContent = '你好，' + document.querySelector('input').value">问好</button>
  <p id="answer"></p>`;

export const browserActions: Measurement = {
  title: "Agent 打开网页、观察、填写、点击",
  bare: "Playwright 做同样的事",
  aim: { atMostTimesBare: 1.3 },
  async run() {
    const server = await startLoopbackServer((_, response) =>
      response.setHeader("content-type", "text/html").end(site),
    );
    const url = `${server.url}/`;
    const proxy = await startLoopbackProxy();
    // Chromium leaves loopback addresses out of a proxy by itself. The bypass entry undoes that,
    // so the requests to the local server do go through the proxy. As root, Chromium does not
    // start with its sandbox, hence the argument.
    const bareBrowser = await chromium.launch({
      executablePath: installedBrowser(),
      proxy: { server: `http://${proxy.address}`, bypass: "<-loopback>" },
      args: process.getuid?.() === 0 ? ["--no-sandbox"] : [],
    });
    const bare = await bareBrowser.newPage();
    const agent = await startAgentBrowser();
    const times = { ours: [] as number[], bare: [] as number[] };
    try {
      await agent.actions.newTab(agent.target);
      for (let round = 0; round < rounds; round++) {
        const name = `第 ${round} 位`;
        let startedAt = performance.now();
        await bare.goto(url);
        // The counterpart of observe in greet. The result is not used, but the work has to be done
        // on both sides.
        await bare.locator("body").ariaSnapshot();
        await bare.getByRole("textbox").fill(name);
        await bare.getByRole("button").click();
        // The greeting carries the round's number, so this waits for the effect of this very
        // click, as the agent's click does with its status.
        await bare.getByText(greeting(round)).waitFor();
        times.bare.push(performance.now() - startedAt);

        startedAt = performance.now();
        await greet(agent, url, name);
        times.ours.push(performance.now() - startedAt);
      }
      return times;
    } finally {
      // The browsers close before the proxy and the server that they load pages through.
      await agent.close();
      await bareBrowser.close();
      proxy.close();
      await server.close();
    }
  },
};

async function greet({ actions, target }: AgentBrowser, url: string, name: string): Promise<void> {
  await actions.navigate(target, url);
  const { elements } = await actions.observe(target);
  // The refs are taken from the observation just made, after navigating, and not kept from one
  // round to the next.
  const refOf = (role: string) => elements.find((element) => element.role === role)!.ref;
  await actions.fill(target, refOf("textbox"), name);
  const { status } = await actions.click(target, refOf("button"));
  // A click without effect could be quicker than a real one, so it ends the bench and is not
  // counted.
  if (status !== "verified") throw new Error("The click has changed nothing.");
}
