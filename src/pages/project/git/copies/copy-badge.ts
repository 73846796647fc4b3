import type { ParallelPaneView } from '#shared/project/git'

/** So long a release is news. */
export const RELEASED_SHOWN_MS = 30 * 60_000

interface Badge {
  text: string
  tone: 'busy' | 'warn' | 'ok' | ''
  tip: string
}

const OWN_COPY: Badge = {
  text: 'своя копия',
  tone: '',
  tip: 'Окно работает в своей копии проекта: соседние окна ему не мешают, а в основную папку работа попадает только при выпуске.\nКлик — попросить агента выпустить работу на прод.',
}

export function copyBadge(
  { phase, inCopy, position, note, at }: Partial<ParallelPaneView>,
  now: number,
): Badge | undefined {
  switch (phase) {
    case 'queued':
      return {
        text: position ? `в очереди · ${position}` : 'в очереди',
        tone: 'busy',
        tip: 'Ждёт, пока другое окно закончит выкатку на прод.',
      }
    case 'sync':
      return { text: 'выпускаю…', tone: 'busy', tip: 'Соединяет свою работу с уже выпущенной.' }
    case 'conflict':
      return {
        text: 'объединяю…',
        tone: 'busy',
        tip: 'Работа пересеклась с работой другого окна — агент объединяет обе версии у себя.',
      }
    case 'deploy':
      return {
        text: 'выкатываю…',
        tone: 'busy',
        tip: 'Работа уже в основной папке, окно выкатывает на прод. Остальные ждут.',
      }
    case 'blocked':
      return {
        text: 'выпуск ждёт',
        tone: 'warn',
        tip: `${note || 'В основной папке правят те же файлы.'} Работа окна цела.`,
      }
    case 'failed':
      return {
        text: 'не выкатилось',
        tone: 'warn',
        tip: note || 'Выкатка не удалась — подробности в терминале.',
      }
  }
  if (phase === 'released' && at && now - at < RELEASED_SHOWN_MS) {
    return { text: 'выпущено ✓', tone: 'ok', tip: ['Работа окна выпущена.', note].filter(Boolean).join(' ') }
  }
  return inCopy ? OWN_COPY : undefined
}
