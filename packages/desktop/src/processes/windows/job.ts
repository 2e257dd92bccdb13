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
    IsProcessInJob: "int IsProcessInJob(uintptr_t, uintptr_t, void *)",
    OpenProcess: "uintptr_t OpenProcess(uint32_t, int, uint32_t)",
    CloseHandle: "int CloseHandle(uintptr_t)",
  });

const LIMITS = { kind: 9, bytes: 144, flagsAt: 16, endWithLastHandle: 0x2000, withoutChildren: 0x1000 };
const MEMBERS = 3;
const [MAY_TERMINATE_AND_SET_QUOTA, MAY_BE_ASKED] = [0x0101, 0x0400];

function limit(job: number, flags: number): void {
  const limits = Buffer.alloc(LIMITS.bytes);
  limits.writeUInt32LE(flags, LIMITS.flagsAt);
  SetInformationJobObject(job, LIMITS.kind, limits, limits.length);
}

/**
 * Node.js puts all that it starts into a job of its own too, which ends them with this process, and tells nobody its handle.
 * That was made with the first program, so it is among the first.
 */
function limitJobOfNode(member: number, flags: number): void {
  const program = kernel.OpenProcess(MAY_BE_ASKED, 0, member);
  const isMember = Buffer.alloc(4);
  for (let handle = 4; program && handle < 0x4000; handle += 4) {
    if (kernel.IsProcessInJob(program, handle, isMember) && isMember.readUInt32LE() !== 0) limit(handle, flags);
  }
  if (program) kernel.CloseHandle(program);
}

/** With `withoutChildren` those that its members start are nobody of it: the person may have wanted them. */
export function createJob({ withoutChildren = false } = {}): Job {
  const job = CreateJobObjectW(null, null);
  if (!job) throw new Error("Windows 没有创建作业对象");
  limit(job, LIMITS.endWithLastHandle | (withoutChildren ? LIMITS.withoutChildren : 0));

  const own: Job = {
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
      const [member] = own.members();
      // Whoever is started later goes on being let go by it, and ends with its own job or its input.
      if (member !== undefined) limitJobOfNode(member, LIMITS.withoutChildren);
      limit(job, 0);
      kernel.CloseHandle(job);
    },
    close: () => void kernel.CloseHandle(job),
  };
  return own;
}
