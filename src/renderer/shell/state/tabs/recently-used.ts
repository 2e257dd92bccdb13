// Lists of tab keys, the most recently used first. The key of a tab is its session id.

const longestList = 200;

export function touchMru(mru: readonly string[], key: string): readonly string[] {
  return mru[0] === key ? mru : [key, ...dropFromMru(mru, key)].slice(0, longestList);
}

export function dropFromMru(mru: readonly string[], key: string): readonly string[] {
  return mru.includes(key) ? mru.filter((each) => each !== key) : mru;
}
