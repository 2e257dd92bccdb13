// @vitest-environment jsdom
import { expect, test } from "vitest";
import { headingMeant } from "./heading-links";

// "#安装-1" fits no heading as a whole, so "安装" is looked up and index 1 taken: id 3. "#v1-2" fits
// "V1.2" by its letters and digits before any counting.
test.each([
  ["#安装", "1"],
  ["#%E5%AE%89%E8%A3%85", "1"],
  ["#安装-1", "3"],
  ["#2-配置--升级", "2"],
  ["#v1-2", "4"],
  ["#别的", undefined],
  ["#", undefined],
  ["#100%", undefined],
])("%s leads to heading %s", (address, id) => {
  // The h1 stands outside the article and does not count, and "…" has no letters that "#" could
  // match.
  document.body.innerHTML = `<h1 id="0">安装</h1><article><a></a><h2 id="1">安装</h2><h2 id="2">2. 配置 &amp; 升级</h2>
    <h3 id="3">安装</h3><h3 id="4">V1.2</h3><h3 id="5">…</h3></article>`;
  expect(headingMeant(address, document.querySelector("a")!)?.id).toBe(id);
});
