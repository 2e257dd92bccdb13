import { systemFunctions } from "./library";

/**
 * Whoever is started by somebody in a job is in it too, and stays there when its parent has ended. So it also finds what a
 * shell has left in the background, and the real program behind one that only starts another.
 */
export interface Job {
  add(pid: number): void;
  members(): number[];
  /** Whoever is left lives on, also after the end of this process. */
  letLive(): void;
  /** Ends whoever is left. So does the end of this process, however it comes. */
  close(): void;
}

const { CreateJobObjectW, SetInformationJobObject, QueryInformationJobObject, AssignProcessToJobObject, ...kernel } =
  systemFunctions("kernel32.dll", {
    CreateJobObjectW: "uintptr_t CreateJobObjectW(void *, void *)",
    SetInformationJobObject: "int SetInformationJobObject(uintptr_t, int, void *, uint32_t)",
    QueryInformationJobObject: "int QueryInformationJobObject(uintptr_t, int, void *, uint32_t, void *)",
    AssignProcessToJobObject: "int AssignProcessToJobObject(uintptr_t, uintptr_t)",
    OpenProcess: "uintptr_t OpenProcess(uint32_t, int, uint32_t)",
    CloseHandle: "int CloseHandle(uintptr_t)",
  });

const LIMITS = { kind: 9, bytes: 144, flagsAt: 16, endWithLastHandle: 0x2000, withoutChildren: 0x1000 };
const MEMBERS = 3;
const MAY_TERMINATE_AND_SET_QUOTA = 0x0101;

/** With `withoutChildren` those that its members start are nobody of it: the person may have wanted them. */
export function createJob({ withoutChildren = false } = {}): Job {
  const job = CreateJobObjectW(null, null);
  if (!job) throw new Error("Windows 没有创建作业对象");
  function limit(flags: number): void {
    const limits = Buffer.alloc(LIMITS.bytes);
    limits.writeUInt32LE(flags, LIMITS.flagsAt);
    SetInformationJobObject(job, LIMITS.kind, limits, limits.length);
  }
  limit(LIMITS.endWithLastHandle | (withoutChildren ? LIMITS.withoutChildren : 0));

  return {
    add(pid) {
      const program = kernel.OpenProcess(MAY_TERMINATE_AND_SET_QUOTA, 0, pid);
      // That process has ended already, or belongs to the system.
      if (!program) return;
      AssignProcessToJobObject(job, program);
      kernel.CloseHandle(program);
    },
    members() {
      for (let most = 64; ; most *= 4) {
        const list = Buffer.alloc(8 + most * 8);
        QueryInformationJobObject(job, MEMBERS, list, list.length, null);
        const [assigned, listed] = [list.readUInt32LE(0), list.readUInt32LE(4)];
        if (assigned > listed && most < 100_000) continue;
        return Array.from({ length: listed }, (_, index) => Number(list.readBigUInt64LE(8 + index * 8)));
      }
    },
    letLive() {
      limit(0);
      kernel.CloseHandle(job);
    },
    close: () => void kernel.CloseHandle(job),
  };
}
