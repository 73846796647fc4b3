import { howToFreeQueue, type NoCopy, type ParallelPaneView } from '#shared/project/git'

/** So long a release is news. */
export const RELEASED_SHOWN_MS = 30 * 60_000

interface Badge {
  text: string
  tone: 'busy' | 'warn' | 'ok' | ''
  tip: string
  /** A press asks the agent for nothing. */
  onlyTells?: boolean
}

const RELEASE_ON_CLICK = 'Клик — попросить агента выпустить работу на прод.'

/** Neither goes on by itself, also when its reason is gone. */
const AGAIN_ON_CLICK = 'Клик — попросить агента выпустить работу снова.'

const OWN_COPY: Badge = {
  text: 'своя копия',
  tone: '',
  tip: `Окно работает в своей копии проекта: соседние окна ему не мешают, а в основную папку работа попадает только при выпуске.\n${RELEASE_ON_CLICK}`,
}

/**
 * `isShared`: another agent works in the same folder. Who presses these words wants to know what they mean: an agent that
 * was asked for a release might roll out whatever else lies in that folder.
 */
function withoutCopyBadge({ reason, failed }: NoCopy, isShared: boolean): Badge | undefined {
  if (failed) {
    return {
      text: 'без своей копии',
      tone: 'warn',
      tip: `Своя копия проекта не получилась: ${reason}. Окно работает прямо в основной папке, и соседние окна могут ему мешать. Устраните причину и перезапустите окно (начатый разговор Codex останется в основной папке: для него откройте новое).`,
      onlyTells: true,
    }
  }
  if (!isShared) return undefined
  return {
    text: 'общая папка',
    tone: '',
    tip: `Другие агенты работают в этой же папке и могут мешать. Своей копии у окна нет: ${reason}.`,
    onlyTells: true,
  }
}

export function copyBadge(
  { phase, inCopy, noCopy, beginning, position, note, at }: Partial<ParallelPaneView>,
  now: number,
  isShared = false,
): Badge | undefined {
  switch (phase) {
    case 'queued':
      return {
        text: position ? `в очереди · ${position}` : 'в очереди',
        tone: 'busy',
        tip: `Ждёт, пока другое окно закончит выкатку на прод.\n${howToFreeQueue('агент того окна')}`,
      }
    case 'sync':
      return { text: 'выпускаю…', tone: 'busy', tip: 'Соединяет свою работу с уже выпущенной.' }
    case 'conflict':
      return {
        text: 'объединяю…',
        tone: 'busy',
        tip: `Работа пересеклась с работой другого окна — агент объединяет обе версии у себя.\nОстальные ждут. ${howToFreeQueue('он')}`,
      }
    case 'deploy':
      return {
        text: 'выкатываю…',
        tone: 'busy',
        tip: `Работа уже в основной папке, окно выкатывает на прод. Остальные ждут.\n${howToFreeQueue('агент')}`,
      }
    case 'blocked':
      return {
        text: 'выпуск ждёт',
        tone: 'warn',
        tip: `${note || 'В основной папке правят те же файлы.'} Работа окна цела.\n${AGAIN_ON_CLICK}`,
      }
    case 'failed':
      return {
        text: 'не выкатилось',
        tone: 'warn',
        tip: `${note || 'Выкатка не удалась — подробности в терминале.'}\n${AGAIN_ON_CLICK}`,
      }
  }
  if (phase === 'released' && at && now - at < RELEASED_SHOWN_MS) {
    return { text: 'выпущено ✓', tone: 'ok', tip: ['Работа окна выпущена.', note].filter(Boolean).join(' ') }
  }
  if (inCopy) return beginning ? { ...OWN_COPY, tip: `${OWN_COPY.tip}\n${beginning}` } : OWN_COPY
  return noCopy && withoutCopyBadge(noCopy, isShared)
}
