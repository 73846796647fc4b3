// How an agent learns of its copy and of the release script.
import { readFile } from 'node:fs/promises'
import { globalPath, installScript } from '#main/base/platform'
import { answeredTop, foldersOfAnswer } from '#main/base/trust'
import { namePromptFile } from '#main/programs/harness'
import type { Launch } from '#main/programs/terminals'
import { passAnswerToClaude } from './claude-trust.ts'
import type { PaneCopy } from './pane-copy.ts'
import releaseScript from './scripts/release.mjs?raw'

const releaseScriptPath = () => globalPath('yelto-release.mjs')

export const releaseCommand = (): string => `node "${releaseScriptPath()}"`

export function installReleaseScript(): void {
  try {
    installScript(releaseScriptPath(), releaseScript)
  } catch (error) {
    console.warn('[parallel] не удалось записать yelto-release.mjs', error)
  }
}

export const copyInstructions = ({ cwd, repo, copy }: PaneCopy): string =>
  [
    `ПАРАЛЛЕЛЬНАЯ РАБОТА (YeltoCode). Окно работает в своей копии проекта ${cwd}; основная папка ${repo} — только выпущенное, её и чужие копии не правь.`,
    `- Пути внутри ${repo} из инструкций проекта и памяти означают те же пути в копии ${copy}. Коммитить в копии можно свободно; node_modules и т.п. подключены из основной папки.`,
    `- На прод — только через выпуск (просят выкатить или так велят правила проекта): проверь работу в копии, затем ${releaseCommand()} start "что сделано" и следуй ответу: ОЧЕРЕДЬ — повтори; КОНФЛИКТ — объедини, закоммить, повтори; ГОТОВО — выкати из основной папки, затем ${releaseCommand()} done.`,
    '- Пользователю механику копий не объясняй: «выпускаю», «жду очереди», «выпущено».',
  ].join('\n')

export const directInstructions = (): string =>
  [
    'ВЫПУСК (YeltoCode). В проекте могут параллельно работать другие окна-агенты. Выкатывай на прод только через очередь выпуска, чтобы две выкатки не наложились:',
    `  ${releaseCommand()} start "что выкатываю"  → дождись «ГОТОВО» (на «ОЧЕРЕДЬ» повтори команду), выкати по правилам проекта, затем ${releaseCommand()} done (или done --failed "причина").`,
  ].join('\n')

/** Claude Code takes one such file, so the second one also holds the user's prompt for naming the pane. */
async function writePanePrompt({ options, extras }: Launch, text: string, moved: boolean) {
  const stem = options.paneId.replace(/[^A-Za-z0-9-]/g, '').slice(0, 64) || 'pane'
  const [plain, withNaming] = [
    globalPath('pane-prompts', `${stem}.txt`),
    globalPath('pane-prompts', `${stem}.named.txt`),
  ]
  const naming = (await readFile(namePromptFile(), 'utf8').catch(() => '')).trim()
  try {
    installScript(plain, text)
    installScript(withNaming, naming ? `${naming}\n\n${text}` : text)
    extras.promptFiles = { plain, withNaming }
    if (moved && !options.freshSession) extras.resumeNoteFile = plain
  } catch (error) {
    console.warn('[parallel] окно запущено без инструкций выпуска:', error)
  }
}

export interface Participant {
  /** `moved`: the pane worked in another folder until now. */
  instruct(launch: Launch, text: string, moved: boolean): unknown
  /** Tells the program that the user trusts the folder, if he has said so to us: then it needn't ask again. */
  passAnswer(launch: Launch): Promise<void>
  /** The program goes on with a session only in the folder in which that began. */
  resumesInPlace: boolean
}

/** For this start alone: Codex would keep what stands in its file for a copy that is gone. */
async function passAnswerToCodex({ options: { cwd }, extras }: Launch) {
  if (!(await answeredTop(cwd))) return
  const folders = (await foldersOfAnswer(cwd)).map((folder) => `${JSON.stringify(folder)}={trust_level="trusted"}`)
  extras.configOverrides.push(`projects={${folders.join(',')}}`)
}

/** The agent programs that get copies, by the kind of their panes. */
export const PARTICIPANTS: ReadonlyMap<string, Participant> = new Map<string, Participant>([
  [
    'claude',
    {
      instruct: writePanePrompt,
      passAnswer: ({ options }) => passAnswerToClaude(options.cwd),
      resumesInPlace: false,
    },
  ],
  [
    'codex',
    {
      instruct: ({ extras }, text) => extras.configOverrides.push(`developer_instructions=${JSON.stringify(text)}`),
      passAnswer: passAnswerToCodex,
      resumesInPlace: true,
    },
  ],
])
