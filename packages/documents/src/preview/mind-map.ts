/*
 * Turns the topics of a mind map into nested HTML lists, from `content.json` where the archive has
 * it and from `content.xml` otherwise, with titles escaped on both ways.
 */
import type { Archive } from "../office/archive";
import { escaped } from "./markup";

interface Topic {
  title?: string;
  children?: { attached?: Topic[] };
}

/** An XMind map as an outline: what branches off stands below and further in. */
export function mindMapMarkup(archive: Archive): string {
  if (!archive.has("content.json")) return olderMapMarkup(archive);
  const sheets = JSON.parse(archive.readText("content.json")) as { title?: string; rootTopic: Topic }[];
  return sheets.map(({ title = "", rootTopic }) => `<h2>${escaped(title)}</h2><ul>${branch(rootTopic)}</ul>`).join("");
}

function branch({ title = "", children }: Topic): string {
  // A topic without children makes `below` empty, and `&&` then leaves out the inner list.
  const below = (children?.attached ?? []).map(branch).join("");
  return `<li>${escaped(title)}${below && `<ul>${below}</ul>`}</li>`;
}

function olderMapMarkup(archive: Archive): string {
  let html = "";
  const marks: Record<string, [string, string]> = {
    sheet: ["<ul>", "</ul>"],
    topics: ["<ul>", "</ul>"],
    topic: ["<li>", "</li>"],
  };
  archive.walk("content.xml", {
    open: (name) => (html += marks[name]?.[0] ?? ""),
    close: (name) => (html += marks[name]?.[1] ?? ""),
    // `parent` names the element that a text stands in; text outside of a `title` is dropped.
    text: (text, parent) => parent === "title" && (html += escaped(text)),
  });
  return html;
}
