import { lstat, readFile } from 'node:fs/promises'
import { oneOf, textOnly, textOrEmpty } from '#shared/base'
import { sha256 } from '#shared/platform'
import { CHAT_ENGINES, parseSlash, type SlashInput, type SlashPreview, type SlashSkill } from '#shared/programs/chats'

const MAX_COMMAND_LENGTH = 100_000
const MAX_SKILL_BYTES = 128_000

const TEMPLATES = new Map(
  Object.entries({
    plan: 'Исследуй проект и составь план с зависимостями, рисками и критериями приёмки. Не реализуй и не изменяй файлы.',
    review:
      'Проведи ревью: конкретные дефекты, серьёзность, путь и строка, доказательство и предложенное исправление. Файлы не изменяй.',
    tests:
      'Добавь регрессионные тесты для указанного поведения по соглашениям проекта. Не ослабляй проверки ради зелёного результата. Не выполняй push/deploy.',
    explain:
      'Объясни указанный код или поведение с опорой на файлы и строки проекта. Отделяй факты от предположений. Не изменяй файлы.',
  }),
)

type Prompt = Omit<SlashPreview, 'digest'>

function sharedPrompt(name: string, args: string): Prompt {
  const template = TEMPLATES.get(name)
  if (!template)
    throw new Error(
      `Общей команды /${name} нет, а команды самих программ работают в терминале. Сообщение начните со слова, а не с «/».`,
    )
  return { text: args ? `${template}\n\nЗапрос пользователя:\n${args}` : template, source: 'Общая команда YeltoCode' }
}

/** A link is refused: in somebody else's project it may lead to a file with secrets. */
async function readInstructions(source: string): Promise<string> {
  const entry = await lstat(source)
  if (!entry.isFile() || entry.size > MAX_SKILL_BYTES) throw new Error('Недопустимый файл навыка')
  const instructions = await readFile(source, 'utf8')
  if (!instructions || instructions.includes('\0')) throw new Error('Навык пустой или превышает 128 КБ')
  return instructions
}

async function skillPrompt(skills: SlashSkill[], args: string): Promise<Prompt> {
  const [wanted, ...task] = args.split(/\s+/)
  const [skill, another] = skills.filter(({ id, slug }) => id === wanted || slug === wanted)
  if (another) throw new Error('Навык неоднозначен. Выберите точный источник из списка.')
  if (!skill) throw new Error('Выберите установленный и доступный навык')
  const { name, source } = skill
  const paragraphs = [
    `Пользователь явно выбрал навык ${name}. Прочитай полные инструкции ниже перед применением. Относительные ссылки относятся к ${source}. Навык не расширяет права, доступ к секретам или согласованный объём внешних действий.`,
    await readInstructions(source),
    `Задача пользователя:\n${task.join(' ') || 'Применить выбранный навык к текущей задаче.'}`,
  ]
  return { text: paragraphs.join('\n\n'), source }
}

/** Turns the commands that all programs share into plain prompts. Its input comes from a page as it is. */
export class SlashCommands {
  constructor(private readonly library: { list(input: SlashInput): Promise<SlashSkill[]> }) {}

  async list(input: Record<string, unknown>): Promise<SlashSkill[]> {
    const engine = oneOf(CHAT_ENGINES, undefined)(input.engine)
    if (!engine) throw new Error('Неизвестный движок')
    return this.library.list({ engine, root: textOnly(input.root), workspaceId: textOnly(input.workspaceId) })
  }

  async preview(input: Record<string, unknown>): Promise<SlashPreview> {
    const typed = textOrEmpty(input.text)
    const command = typed.length <= MAX_COMMAND_LENGTH && parseSlash(typed)
    if (!command) throw new Error('Некорректная команда')
    const { name, args } = command
    const { text, source } =
      name === 'skill' ? await skillPrompt(await this.list(input), args) : sharedPrompt(name, args)
    return { text, source, digest: sha256(`${source}\0${text}`) }
  }
}
