import { basename } from 'node:path'
import { isTrusted, type TrustingProgram, trustFolder, type Untrusted, untrustedSettings } from '#main/trust'
import { askConsent } from './consent.ts'
import type { Ui } from './ui.ts'

const questionOf = ({ project, settings }: Untrusted) => ({
  title: 'Доверие папке',
  message: `Доверяете папке «${basename(project)}»?`,
  detail:
    `Агенты берут из неё настройки: ${settings.join(', ')}. Через них проект может сам запускать программы на вашем ` +
    'компьютере, без вопросов. Если вы не знаете, кто его сделал, откажитесь: агент будет работать без них.' +
    `\n\n${project}`,
  action: 'Доверяю',
  refusal: 'Работать без них',
})

/**
 * Whether a program that is about to start in a folder may use the project's settings. The user is asked once for each
 * project. A refusal counts until the application is started again, so that he can change his mind.
 */
export function createTrustQuestion(ui: () => Pick<Ui, 'desktop' | 'windows'> | undefined) {
  const asked = new Map<string, Promise<unknown>>()

  async function ask(untrusted: Untrusted, shown: Pick<Ui, 'desktop' | 'windows'>) {
    const agreed = await askConsent(shown, questionOf(untrusted), new AbortController().signal)
    if (agreed) await trustFolder(untrusted.project)
  }

  return async (folder: string, program: TrustingProgram): Promise<boolean> => {
    const untrusted = await untrustedSettings(folder, program)
    const shown = ui()
    if (untrusted && shown?.windows.main()) {
      const { project } = untrusted
      if (!asked.has(project))
        asked.set(
          project,
          ask(untrusted, shown).catch((error) => console.error('[trust]', error)),
        )
      await asked.get(project)
    }
    return isTrusted(folder)
  }
}
