import type { FormEvent } from 'react'
import { Button, Field, TextArea } from '#pages/kit/ui'
import { useTypedText } from '#pages/model/chats'
import { asWritten } from '#shared/base'
import { refusalOf, type TaskRecord } from '#shared/team/tasks'
import { Inset } from '../inset.tsx'
import { type CardPanel, useBoard } from './board-store.ts'

interface ConfirmationProps {
  panel: CardPanel
  label: string
  question: string
  commands?: readonly string[]
  confirm: string
  task: TaskRecord
  request(): Promise<unknown> | undefined
}

/** Stays open when its request fails, so that the user can try again. */
function Confirmation({ panel, label, question, commands, confirm, task, request }: ConfirmationProps) {
  const busy = useBoard((board) => board.busy !== '')
  const { run, closePanel } = useBoard.getState()
  const send = () =>
    run(task.id, async () => {
      await request()
      closePanel(panel)
    })
  return (
    <Inset label={label} onClose={() => closePanel(panel)}>
      <p>{question}</p>
      <pre>{asWritten(commands?.join('\n') ?? '') || 'Нет команд'}</pre>
      <Button size="small" disabled={busy} onClick={send}>
        {confirm}
      </Button>
    </Inset>
  )
}

export const ArchiveConfirmation = ({ task }: { task: TaskRecord }) => (
  <Confirmation
    panel="archive"
    label="Архивирование"
    question="Выполнить archive-команды? YeltoCode не удалит копию и ветку; команды могут изменять файлы."
    commands={task.workspaceProfile?.config.archive}
    confirm="Подтвердить архивирование"
    task={task}
    request={() => yelto.taskArchive(task.id)}
  />
)

export const SetupConfirmation = ({ task }: { task: TaskRecord }) => (
  <Confirmation
    panel="setup"
    label="Продолжение подготовки"
    question="Последняя незавершённая команда могла уже выполнить часть действий. Разрешить её повтор и оставшуюся подготовку? Успешные команды повторяться не будут. Команда, которую с тех пор исправили в проекте, подействует только в новой задаче; текст этой — в «Истории и проверках»."
    commands={task.workspaceProfile?.config.setup}
    confirm="Подтверждаю повтор незавершённого setup"
    task={task}
    request={() => yelto.taskResumeSetup(task.id, task.workspaceProfile?.digest ?? '', true)}
  />
)

/** What the user writes here is the task's next turn, as in its chat. */
export function Message({ task: { id } }: { task: TaskRecord }) {
  const [text, setText] = useTypedText(`task:${id}`)
  const busy = useBoard((board) => board.busy !== '')
  const { run, closePanel } = useBoard.getState()

  function send(event?: FormEvent) {
    event?.preventDefault()
    if (!text.trim()) return
    void run(id, async () => {
      const refusal = refusalOf(await yelto.taskStart(id, text.trim()))
      // The text stays for another try.
      if (refusal) throw new Error(refusal)
      setText('')
      closePanel('message')
    })
  }

  return (
    <Inset label="Сообщение агенту" onClose={() => closePanel('message')}>
      <form className="task-fields" onSubmit={send}>
        <Field label="Что передать агенту">
          <TextArea
            autoFocus
            label="Что передать агенту"
            placeholder="Что поправить или уточнить"
            rows={3}
            disabled={busy}
            value={text}
            onChange={setText}
            onEnter={send}
          />
        </Field>
        <Button
          size="small"
          kind="primary"
          type="submit"
          disabled={busy || (!text.trim() && 'Сначала напишите сообщение')}
        >
          Отправить
        </Button>
      </form>
    </Inset>
  )
}
