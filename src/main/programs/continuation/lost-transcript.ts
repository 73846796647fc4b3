import { join } from 'node:path'
import type { ClaudeLocation } from '#main/programs/sessions'
import type { SpawnOptions } from '#main/programs/terminals'
import { namesIn } from '#shared/platform'
import { UUID } from '#shared/programs/harness'

const lostNote = (sessionId: string): string =>
  `⚠ История беседы ${sessionId.slice(0, 8)} не найдена на диске: Claude не сохранил транскрипт (в прошлый раз в его статусе стояло «Transcript saving is off»). Панель начнёт новую беседу с тем же id.`

/** Claude Code does it by itself to conversations of every project. */
export const DELETED_NOTES = {
  claude: (sessionId: string) =>
    `⚠ Беседы ${sessionId.slice(0, 8)} больше нет на диске, и панель начнёт новую. Claude Code сам удаляет беседы, к которым давно не возвращались: обычно через 30 дней, срок задаёт cleanupPeriodDays в его settings.json.`,
  codex: (sessionId: string) =>
    `⚠ Беседы ${sessionId.slice(0, 8)} больше нет среди бесед Codex: её удалили или убрали в архив. Выберите другую или начните новую.`,
}

export const damagedNote = (sessionId: string, file: string): string =>
  `⚠ Беседу ${sessionId.slice(0, 8)} не продолжить: её файл повреждён или не читается. Восстановите его из резервной копии или начните новую беседу. Файл: ${file}`

/** Claude Code leaves more than transcripts behind: the files it changed, and what it kept for a project. */
function workedBefore(home: string, sessionId: string): boolean {
  const projects = join(home, 'projects')
  return (
    namesIn(join(home, 'file-history')).includes(sessionId) ||
    namesIn(projects).some((project) => namesIn(join(projects, project)).includes(sessionId))
  )
}

/** What to tell in a pane whose conversation Claude Code never saved: the program begins it anew under the same id. */
export function createLostTranscriptNote(claudeSessionExists: (cwd: string, id: string, home: string) => boolean) {
  return (options: SpawnOptions, home: string, located?: ClaudeLocation): string | undefined => {
    const { agent, resume, agentSessionId: id = '', cwd } = options
    if (agent !== 'claude' || !resume || !UUID.test(id)) return undefined
    const lost = located
      ? !located.transcript && located.traces
      : !claudeSessionExists(cwd, id, home) && workedBefore(home, id)
    return lost ? lostNote(id) : undefined
  }
}
