import type { Dialogs, SystemOpener } from '#desktop'
import type { SettingsFile, StateStore } from '#main/base/platform'
import type { LoadedState } from '#shared/window/state'
import { timeOfCopy } from './damage-notice.ts'

const ATTEMPTS = 20

export interface StateQuestionDeps {
  state: StateStore
  dialogs: Dialogs
  system: SystemOpener
  folder: string
  /** Ends the process at once. */
  exit(): void
}

/** The saved workspaces; while they cannot be read the user decides how to go on. */
export async function loadStateOrAsk({ state, dialogs, system, folder, exit }: StateQuestionDeps) {
  let loaded: LoadedState | undefined
  try {
    loaded = await state.loadState()
  } catch (error) {
    console.error('[store] проекты не загружены на старте:', error)
  }
  for (let i = 0; !loaded && i < ATTEMPTS; i++) {
    const answer = await dialogs.message({
      type: 'error',
      title: 'YeltoCode',
      message: 'Не удалось прочитать сохранённые проекты',
      detail:
        'Файл state.json и его копия нечитаемы или заняты другой программой. Повторите — если его держал антивирус или бэкап, чтение пройдёт. «Начать с пустого» отложит старые файлы рядом (*.broken-…), ничего не удаляя.',
      buttons: ['Повторить', 'Открыть папку данных', 'Начать с пустого', 'Выйти'],
      defaultButton: 0,
      cancelButton: 3,
    })
    if (answer === 1) void system.openPath(folder)
    if (answer === 2) await state.quarantineState()
    if (answer === 3) {
      exit()
      return
    }
    // The log has the reason, and the question comes again.
    loaded = await state.loadState().catch(() => undefined)
  }
  return loaded
}

export interface RecoveryDeps extends Omit<StateQuestionDeps, 'exit'> {
  settings: SettingsFile
}

/** Warns when settings or workspaces were restored from a backup, or reset. */
export async function warnOfRecovery({ settings, state, dialogs, system, folder }: RecoveryDeps) {
  const recovery = settings.settingsRecoveryState()
  const warnings: { message: string; detail: string }[] = []
  if (recovery) {
    warnings.push({
      message:
        recovery === 'bak'
          ? 'Настройки восстановлены из резервной копии'
          : 'Настройки сброшены на значения по умолчанию',
      detail:
        'Файл settings.json был повреждён. Его копия лежит рядом: settings.json.broken-… — из неё можно вернуть свои значения.',
    })
  }
  const restoredFrom = state.restoredFrom()
  if (restoredFrom !== undefined) {
    warnings.push({
      message: 'Проекты восстановлены из резервной копии',
      detail: `Файл state.json не прочитался. Взята копия от ${timeOfCopy(restoredFrom)}: более поздних изменений в ней нет. При следующем сохранении файл останется рядом: state.json.broken-….`,
    })
  }
  for (const warning of warnings) {
    const answer = await dialogs.message({
      type: 'warning',
      title: 'YeltoCode',
      ...warning,
      buttons: ['Открыть папку', 'Закрыть'],
      defaultButton: 1,
      cancelButton: 1,
      careful: true,
    })
    if (answer === 0) void system.openPath(folder)
  }
}
