/*
 * Reads published releases from two places: a repository's API, with a memory per tag and a pause
 * when the service refuses, and a service that answers with a whole list. Answers pass through one
 * schema, so callers get the same shape from both. Failures of a request are logged and become
 * null, an older remembered release or an empty list, and do not reach the caller as errors.
 */
import { followRedirects, type HttpClient } from "@riziro/desktop/network";
import type { PublishedRelease } from "@riziro/shared/messages";
import * as z from "zod";
import { leadsSafelyFrom } from "./sources";

const REQUEST_MS = 15_000;
const FRESH_MS = 10 * 60_000;
const BACK_OFF_MS = 15 * 60_000;
const MOST_BYTES = 8 * 1024 * 1024;

/**
 * Only the tag is required. A body that is null or absent becomes an empty string, so callers need
 * not tell the two apart.
 */
const publishedReleaseSchema = z.object({
  tag_name: z.string(),
  body: z
    .string()
    .nullish()
    .transform((body) => body ?? ""),
  html_url: z.string().default(""),
  draft: z.boolean().default(false),
  prerelease: z.boolean().default(false),
});

export interface Repository {
  /** Of the service that answers for it, without a slash at its end. */
  api: string;
  owner: string;
  name: string;
}

export interface RepositoryReleases {
  byTag(tag: string): Promise<PublishedRelease | null>;
  latest(): Promise<PublishedRelease | null>;
}

interface Remembered<Value> {
  data: Value;
  timestamp: number;
}

/** The releases of the public repository. They are remembered, since the service answers an address only so often. */
export function createRepositoryReleases(
  { api, owner, name }: Repository,
  http: Pick<HttpClient, "send">,
  now = Date.now,
): RepositoryReleases {
  // Shared by all paths of this repository: a refusal for one tag also holds back latest().
  let backOffUntil = 0;
  const byTag = new Map<string, Remembered<PublishedRelease>>();
  // Age must be below ten minutes; at exactly 600000 ms the entry is stale, but it stays in the
  // map as a fallback.
  const isFresh = (remembered: Remembered<unknown> | undefined) =>
    remembered !== undefined && now() - remembered.timestamp < FRESH_MS;

  async function request(path: string): Promise<unknown> {
    // Thrown before anything is sent. oneAt catches it, so during the pause a remembered release
    // still stands in.
    if (now() < backOffUntil) throw new Error("GitHub API 请求过于频繁，请稍后再试");
    const url = `${api}/repos/${owner}/${name}${path}`;
    console.info("[GitHub Release] 正在请求:", url);
    const headers = { accept: "application/vnd.github+json", "user-agent": "Riziro-Desktop-App" };
    const question = { url, headers, signal: AbortSignal.timeout(REQUEST_MS) };
    // A repository that was renamed leads there.
    const { status, readText } = await followRedirects(http, question, leadsSafelyFrom(url));
    if (status === 403 || status === 429) {
      backOffUntil = now() + BACK_OFF_MS;
      throw new Error("GitHub API 请求过于频繁，请 15 分钟后重试");
    }
    if (status < 200 || status > 299) throw new Error(`GitHub API 请求失败 (${status})，请检查网络连接后重试`);
    return JSON.parse((await readText(MOST_BYTES)).text);
  }

  async function oneAt(path: string, tag: string | undefined): Promise<PublishedRelease | null> {
    try {
      const release = publishedReleaseSchema.parse(await request(path));
      console.info("[GitHub Release] 获取 Release:", release.tag_name);
      // What latest() finds is kept under its own tag name, so a following byTag for that tag
      // needs no request.
      byTag.set(tag ?? release.tag_name, { data: release, timestamp: now() });
      return release;
    } catch (error) {
      console.error(`[GitHub Release] 获取 Release ${tag ?? ""} 失败:`, error);
      // The age does not matter here, since an old release is better than none. Its timestamp
      // stays as it was, so the next call tries the service again. latest() passes no tag and gets
      // null.
      return (tag && byTag.get(tag)?.data) || null;
    }
  }

  return {
    async byTag(tag) {
      const remembered = byTag.get(tag);
      return remembered && isFresh(remembered)
        ? remembered.data
        : oneAt(`/releases/tags/${encodeURIComponent(tag)}`, tag);
    },
    latest: () => oneAt("/releases/latest", undefined),
  };
}

/** The releases of the hosted edition, the newest first. None when the makers' service does not answer. */
export async function listServiceReleases(
  http: Pick<HttpClient, "send">,
  address: string,
): Promise<PublishedRelease[]> {
  if (!address) return [];
  try {
    const { status, readText } = await http.send({ url: address, signal: AbortSignal.timeout(REQUEST_MS) });
    if (status !== 200) throw new Error(`HTTP ${status}`);
    // The list is taken whole or not at all: one entry without a tag_name makes parse throw, and
    // the result is empty.
    return z.array(publishedReleaseSchema).parse(JSON.parse((await readText(MOST_BYTES)).text));
  } catch (error) {
    console.error("[版本历史] 服务器 releases 不可用:", error);
    return [];
  }
}
