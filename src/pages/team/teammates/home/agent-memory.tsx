import { fmtAge, fmtCount } from '#pages/kit/format'
import { Icon } from '#pages/kit/icons'
import { Meter, tip } from '#pages/kit/ui'
import type { MemoryNoteEntry, TeammateAgent } from '#shared/team/teammates'
import type { HomeFolder } from './folder.ts'
import { HomeFiles } from './home-files.tsx'

/** A rough guess that suits English; Russian takes less. */
const BYTES_PER_TOKEN = 4
const DEFAULT_BUDGET = 4000
/** From this share of the budget on the bar warns. */
const NEARLY_FULL = 0.9

const tokensOf = (bytes: number): number => Math.round(bytes / BYTES_PER_TOKEN)

/** No file name may hold them. */
const FORBIDDEN = /[\\/:*?"<>|]/g

const NOTES: HomeFolder<MemoryNoteEntry> = {
  texts: {
    title: 'Заметки',
    add: 'Добавить заметку',
    newName: 'Имя новой заметки',
    placeholder: 'имя-заметки.md',
    loading: 'Читаю память…',
    empty: 'Заметок пока нет.',
    emptyHint: 'Агент пишет их сам, когда узнаёт что-то важное о вас или о проекте. Можно добавить и вручную.',
    remove: 'Удалить заметку',
    choose: 'Выберите заметку слева.',
    chooseHint: 'Это обычные markdown-файлы в папке memory агента — их можно править и снаружи.',
    discard: 'В открытой заметке есть несохранённые правки. Отбросить их?',
    overwrite: 'Пока вы правили заметку, она изменилась: возможно, её дописал агент. Записать вашу версию поверх?',
    removeQuestion: (name) => `Удалить заметку «${name}»? Агент перестанет её помнить.`,
  },
  list: (agentId) => yelto.agentMemoryList(agentId),
  read: (agentId, name) => yelto.agentMemoryRead(agentId, name),
  write: (agentId, name, text) => yelto.agentMemoryWrite(agentId, name, text),
  remove: (agentId, name) => yelto.agentMemoryDelete(agentId, name),
  nameOf: ({ name }) => name,
  newName: (typed) =>
    typed
      .trim()
      .replace(FORBIDDEN, '-')
      .replace(/\.md$/i, '')
      // The file is stored without them.
      .replace(/[ .]+$/, ''),
  newText: () => '',
  heading: (name) => name,
  row: ({ name, size, mtime }) => ({
    tooltip: name,
    view: (
      <>
        <Icon name="file" />
        <span className="home-files-name">{name}</span>
        <small>
          {fmtCount(tokensOf(size))} · {fmtAge(mtime)}
        </small>
      </>
    ),
  }),
}

function Estimate({ notes, budget }: { notes: readonly MemoryNoteEntry[]; budget: number }) {
  const used = tokensOf(notes.reduce((sum, { size }) => sum + size, 0))
  const share = used / budget
  return (
    <div
      className="memory-estimate"
      data-full={share >= NEARLY_FULL || undefined}
      {...tip('Сколько памяти уйдёт в системный промпт каждого чата')}
    >
      <span>
        О вас и о работе: {fmtCount(used)} из {fmtCount(budget)} токенов
      </span>
      <Meter share={share} label="Память в промпте" />
    </div>
  )
}

interface AgentMemoryProps {
  agent: Pick<TeammateAgent, 'id' | 'memoryBudgetTokens'>
  onChange(): void
}

export const AgentMemory = ({ agent, onChange }: AgentMemoryProps) => (
  <HomeFiles
    folder={NOTES}
    agentId={agent.id}
    onChange={onChange}
    summary={(notes) => <Estimate notes={notes} budget={agent.memoryBudgetTokens || DEFAULT_BUDGET} />}
  />
)
