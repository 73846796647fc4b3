import { useEffect, useRef, useState } from 'react'
import { knows } from '#pages/kit/system'
import { useStore } from '#pages/model/workspaces'
import { messageOf } from '#shared/base'
import { type ChatEngineId, parseSlash, type SlashPreview, type SlashSkill } from '#shared/programs/chats'

export type CommandAnswer =
  | { skills: readonly SlashSkill[] }
  | { preview: SlashPreview }
  /** What to look for, for the project's folder. */
  | { topic: string; root?: string }

/** They change what the agent of a chat remembers, and are sent like messages. */
export const CHAT_COMMANDS = [
  { name: 'compact', description: 'Сжать беседу: агент запомнит её краткое содержание' },
  { name: 'clear', description: 'Очистить память агента о беседе' },
]

interface CommandInput {
  /** The text is for an agent in a chat. */
  inChat: boolean
  text: string
  root?: string
  engine: ChatEngineId
  readOnly?: boolean
}

async function ask(name: string, args: string, { text, root, engine, readOnly }: CommandInput): Promise<CommandAnswer> {
  const workspaceId = useStore.getState().workspaces.find((workspace) => workspace.root === root)?.id
  if (name === 'parse-skills' && args) {
    if (readOnly) {
      throw new Error('Этот режим не допускает установки в проект. Сначала смените режим задачи с новой политикой.')
    }
    if (!knows('discoverySearch')) throw new Error('Для автоподбора требуется обновлённый Desktop')
    return { topic: args, root }
  }
  if (name === 'tests' && readOnly) {
    throw new Error('В этой задаче запрещена запись. Смените режим с новой политикой на доске задач.')
  }
  if ((name === 'skill' || name === 'parse-skills') && !args && knows('slashSkills')) {
    return { skills: await yelto.slashSkills({ root, workspaceId, engine }) }
  }
  return { preview: await yelto.slashPreview({ root, workspaceId, engine, text }) }
}

/** The commands that all engines share. They only prepare a text, which the user reads and sends himself. */
export function useCommands(input: CommandInput, onFailure: (message: string) => void) {
  const { text, root, engine } = input
  const [help, setHelp] = useState(false)
  const [reading, setReading] = useState(false)
  const [answer, setAnswer] = useState<CommandAnswer>()
  const generation = useRef(0)

  // biome-ignore lint/correctness/useExhaustiveDependencies: an answer is about the text, folder and engine that it was asked for
  useEffect(() => {
    generation.current++
    setAnswer(undefined)
  }, [text, root, engine])

  async function read(name: string, args: string) {
    const asked = generation.current
    setReading(true)
    try {
      const next = await ask(name, args, input)
      if (asked === generation.current) setAnswer(next)
    } catch (failure) {
      if (asked === generation.current) onFailure(messageOf(failure))
    } finally {
      setReading(false)
    }
  }

  /** Answers whether the text is a command, and so no message. */
  function run(): boolean {
    const command = knows('slashPreview') && parseSlash(text)
    if (!command || (input.inChat && CHAT_COMMANDS.some(({ name }) => name === command.name))) return false
    if (reading) return true
    if (command.name === 'help') setHelp(true)
    else void read(command.name, command.args)
    return true
  }

  return { run, help, reading, answer, closeHelp: () => setHelp(false), closeAnswer: () => setAnswer(undefined) }
}
