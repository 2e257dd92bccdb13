/**
 * Keeps a lease in localStorage, so that one window at a time holds the tour. The owner renews its
 * timestamp every second, and a lease four seconds old counts as abandoned, so a window that
 * vanished does not block the others for long. A later check and storage events tell a window that
 * it has lost; the caller must still call release to stop the timers.
 */
const STORAGE_KEY = "riziro-coach-tour";
const HEARTBEAT_MS = 1_000;
const STALE_AFTER_MS = 4_000;
/** Two windows may have written at the same moment. */
const CHECK_AFTER_MS = 150;

interface TourLease {
  release(): void;
}

/** One window at a time leads through itself. Null when another one does. */
export function claimTourOwnership(onLost: () => void): TourLease | null {
  const own = crypto.randomUUID();
  const otherOwns = () => {
    const { owner, ts = 0 } = readLease();
    return owner !== undefined && owner !== own && Date.now() - ts < STALE_AFTER_MS;
  };
  const beat = () => localStorage.setItem(STORAGE_KEY, JSON.stringify({ owner: own, ts: Date.now() }));
  const lookWhetherLost = () => otherOwns() && onLost();
  const onStorage = ({ key }: StorageEvent) => key === STORAGE_KEY && lookWhetherLost();

  if (otherOwns()) return null;
  beat();
  // Does not write over another window's fresh lease. After two claims at the same moment the last
  // writer keeps it, and the other stays silent.
  const heartbeat = setInterval(() => !otherOwns() && beat(), HEARTBEAT_MS);
  const check = setTimeout(lookWhetherLost, CHECK_AFTER_MS);
  window.addEventListener("storage", onStorage);
  return {
    release() {
      clearInterval(heartbeat);
      clearTimeout(check);
      window.removeEventListener("storage", onStorage);
      // A window that has lost the lease must leave the new owner's entry alone.
      if (readLease().owner === own) localStorage.removeItem(STORAGE_KEY);
    },
  };
}

function readLease(): { owner?: string; ts?: number } {
  try {
    // A missing entry and a stored null both become an empty object, which reads as no owner.
    return (JSON.parse(localStorage.getItem(STORAGE_KEY) ?? "{}") as object | null) ?? {};
  } catch {
    return {};
  }
}
