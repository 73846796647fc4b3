import { KEPT_READY, startedForItself } from './background-jobs.ts'
import { type ProgramSigns, servesBeyond } from './lasting-programs.ts'
import { isShell } from './processes.ts'
import type { RunningProcess } from './types.ts'

/** What editors and agents run for themselves in a folder for as long as they have it open, and git, which is soon done. */
const HELPER = new RegExp(
  [
    '^git ',
    String.raw`\b(?:language[-_]?server|langserver|tsserver|gopls|rust-analyzer|clangd|jdtls|\w+-lsp|lsp_server\.py)\b`,
    String.raw`\s--(?:stdio|node-ipc|type=(?:zygote|renderer|gpu-process|utility))(?:\s|$)`,
  ].join('|'),
  'i',
)

/**
 * The programs among these that do something by themselves. A shell only waits for what it runs, and what serves the user
 * beyond a folder, such as tmux, an editor or a build tool's daemon, does without the one in which it was started.
 */
export function atWork(
  signs: ProgramSigns,
  pids: readonly number[],
  processes: readonly RunningProcess[],
): RunningProcess[] {
  const asked = new Set(pids)
  const there = processes.filter(({ pid }) => asked.has(pid) && pid !== process.pid)
  const isHelper = ({ pid, name }: RunningProcess) =>
    [KEPT_READY, HELPER].some((kind) => kind.test(`${name} ${signs.commandOf(pid)}`))
  // What runs in a terminal of an editor is the user's.
  const startedBy = ({ pid, terminal }: RunningProcess) =>
    startedForItself(
      signs,
      pid,
      processes.filter((each) => !each.terminal || each.terminal === terminal),
    )
  const helpers = new Set(there.filter(isHelper).flatMap((each) => [each.pid, ...startedBy(each)]))
  return there.filter((each) => !helpers.has(each.pid) && !isShell(each.name) && !servesBeyond(signs, each))
}
