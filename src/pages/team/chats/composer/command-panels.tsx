import { knows } from '#pages/kit/system'
import { Button, Hint, IconButton, ListItem, Progress, Row, tip } from '#pages/kit/ui'
import { Discovery } from '#pages/library/items'
import { keepFocus } from './mentions.tsx'
import { CHAT_COMMANDS, type useCommands } from './use-commands.ts'

const SHARED_COMMANDS = [
  { name: 'help', description: 'Общие команды и ограничения' },
  { name: 'skill', description: 'Выбрать установленный навык и просмотреть инструкции' },
  { name: 'parse-skills', description: 'Без темы — перечитать навыки, с темой — открыть автоподбор' },
  { name: 'plan', description: 'Подготовить запрос плана' },
  { name: 'review', description: 'Подготовить запрос ревью' },
  { name: 'tests', description: 'Подготовить запрос регрессионных тестов' },
  { name: 'explain', description: 'Подготовить запрос объяснения' },
]

interface CommandListProps {
  inChat: boolean
  text: string
  onText(text: string): void
}

/** The commands that a text may still become. */
export function CommandList({ inChat, text, onText }: CommandListProps) {
  if (!knows('slashPreview') || !/^\/[a-z-]*$/.test(text)) return null
  const commands = [...SHARED_COMMANDS, ...(inChat ? CHAT_COMMANDS : [])].filter(({ name }) =>
    name.startsWith(text.slice(1)),
  )
  if (commands.length === 0) return null
  return (
    <fieldset className="composer-list" aria-label="Общие команды">
      {commands.map(({ name, description }) => (
        <button
          key={name}
          type="button"
          className="ui-item"
          onMouseDown={keepFocus}
          onClick={() => onText(`/${name} `)}
        >
          <span>
            <code>/{name}</code> · {description}
          </span>
        </button>
      ))}
    </fieldset>
  )
}

const Help = ({ onClose }: { onClose(): void }) => (
  <div className="composer-panel">
    <header>
      <Hint>
        Общие команды работают одинаково во всех движках. Они готовят текст, но не меняют права и не отправляют его
        автоматически. Нативные команды конкретного CLI выполняются в терминале.
      </Hint>
      <IconButton icon="close" size={13} label="Закрыть справку" onClick={onClose} />
    </header>
    <div>
      {SHARED_COMMANDS.map(({ name, description }) => (
        <p key={name}>
          <code>/{name}</code> — {description}
        </p>
      ))}
    </div>
  </div>
)

interface CommandPanelsProps {
  commands: ReturnType<typeof useCommands>
  /** Replaces the draft. */
  onText(text: string): void
  onNotice(message: string): void
}

export function CommandPanels({ commands, onText, onNotice }: CommandPanelsProps) {
  const { help, reading, answer, closeHelp, closeAnswer } = commands

  function takePreview(text: string) {
    onText(text)
    closeAnswer()
    onNotice('Подставлено в черновик. Проверьте текст перед отправкой.')
  }

  return (
    <>
      {help && <Help onClose={closeHelp} />}
      {reading && (
        <div className="composer-panel">
          <Progress>Читаю команду…</Progress>
        </div>
      )}
      {answer && 'skills' in answer && (
        <div className="composer-panel">
          <Hint>Доступные установленные навыки: {answer.skills.length}. Перечитывание ничего не устанавливает.</Hint>
          {answer.skills.map(({ id, name, source, description }) => (
            <ListItem
              key={id}
              label={`${id} — ${name}`}
              onClick={() => onText(`/skill ${id} `)}
              {...tip(`${source}\n${description}`)}
            />
          ))}
        </div>
      )}
      {answer && 'topic' in answer && <Discovery root={answer.root} initialQuery={answer.topic} close={closeAnswer} />}
      {answer && 'preview' in answer && (
        <div className="composer-panel">
          <Hint>Источник: {answer.preview.source}. Инструкции не расширяют права чата.</Hint>
          <pre>{answer.preview.text}</pre>
          <Row>
            <Button kind="primary" onClick={() => takePreview(answer.preview.text)}>
              Подставить в черновик
            </Button>
            <Button kind="quiet" onClick={closeAnswer}>
              Отмена
            </Button>
          </Row>
        </div>
      )}
    </>
  )
}
