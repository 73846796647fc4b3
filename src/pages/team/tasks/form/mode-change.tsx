import { type FormEvent, useCallback, useState } from 'react'
import { knows } from '#pages/kit/system'
import { Button, Field, Loaded, Picker, TextArea, Toggle, UNTICKED, useLoad, useRunner } from '#pages/kit/ui'
import { setTyped, typedIn } from '#pages/model/chats'
import { asWritten } from '#shared/base'
import {
  agreedIn,
  sequenceOf,
  type TaskMode,
  type TaskRecord,
  taskIsReadOnly,
  type WorkspaceProfile,
} from '#shared/team/tasks'
import { useBoard } from '../board/board-store.ts'
import { Fold } from '../fold.tsx'
import { Inset } from '../inset.tsx'
import { qualityOf } from '../quality.ts'
import { MODE_OPTIONS } from '../texts.ts'
import { usesPrivateData } from './draft.ts'

/** What was reviewed, and the number of the task's events at that moment. */
interface Review {
  profile: WorkspaceProfile
  sequence: number
}

interface PolicyFormProps {
  /** The whole record, as it was when the form opened. */
  start: TaskRecord
  /** What the agents and the user have settled so far. */
  agreed: string
  /** Of the task's events, now. */
  sequence: number
  onClose(): void
}

function PolicyForm({ start, agreed, sequence, onClose }: PolicyFormProps) {
  const { busy, message, run } = useRunner()
  const [mode, setMode] = useState<TaskMode>(start.mode)
  const place = `task-mode:${start.id}`
  const [instruction, setInstruction] = useState(() => typedIn(place) || start.instruction)
  const [commands, setCommands] = useState(start.quality.commands.join('\n'))
  const [autoMerge, setAutoMerge] = useState(false)
  const [review, setReview] = useState<Review>()
  const [confirmed, setConfirmed] = useState(false)
  const [privateData, setPrivateData] = useState(false)
  const isReadOnly = taskIsReadOnly(mode)
  const isCurrent = review?.sequence === sequence

  /** A change needs a new confirmation. */
  function changing<T>(set: (value: T) => void) {
    return (value: T) => {
      set(value)
      setConfirmed(false)
    }
  }
  function writeInstruction(text: string) {
    setInstruction(text)
    setTyped(place, text)
  }
  function forget() {
    setReview(undefined)
    setConfirmed(false)
    setPrivateData(false)
  }

  const look = () =>
    run(async () => {
      if (!knows('taskModeProfile')) throw new Error('Обновите приложение')
      forget()
      setReview({ profile: await yelto.taskModeProfile(start.id, mode), sequence })
    })

  function submit(event: FormEvent) {
    event.preventDefault()
    void run(async () => {
      if (!knows('taskChangeMode') || !review) throw new Error('Обновите приложение и просмотрите политику')
      await yelto.taskChangeMode({
        id: start.id,
        expectedSequence: review.sequence,
        mode,
        instruction,
        quality: qualityOf(commands),
        autoMerge,
        confirmed,
        workspaceConsent: { digest: review.profile.digest, privateData },
      })
      setTyped(place, '')
      void useBoard.getState().run(start.id, async () => {})
      onClose()
    })
  }

  return (
    <form aria-label="Новая политика задачи" onSubmit={submit}>
      <fieldset className="task-fields" disabled={busy}>
        <p>Новая копия последнего коммита и новый чат. Старые файлы и история сохранятся; запуск хода — отдельно.</p>
        <Field label="Режим">
          <Picker
            label="Режим"
            value={mode}
            options={MODE_OPTIONS}
            onChange={(chosen) => {
              setMode(chosen)
              forget()
            }}
          />
        </Field>
        <Field label="Следующий результат">
          <TextArea
            required
            label="Следующий результат"
            rows={3}
            value={instruction}
            onChange={changing(writeInstruction)}
          />
        </Field>
        {agreed && (
          <Fold unfolded summary="Агент получит и то, что уже выяснено">
            <p className="task-text">{agreed}</p>
          </Fold>
        )}
        {!isReadOnly && (
          <>
            <Field label="Проверки">
              <TextArea required label="Проверки" rows={3} value={commands} onChange={changing(setCommands)} />
            </Field>
            <Toggle label="Автослияние после проверок" checked={autoMerge} onChange={changing(setAutoMerge)} />
          </>
        )}
        <Button size="small" onClick={look}>
          Просмотреть новую политику
        </Button>
        {review && (
          <>
            {isReadOnly ? (
              <pre>Только чтение. Без команд, MCP, приватных файлов и слияния.</pre>
            ) : review.profile.present ? (
              <pre>{asWritten(JSON.stringify(review.profile.config, null, 2))}</pre>
            ) : (
              <p>У проекта нет своих настроек для копий: в новой копии выполнятся только проверки, указанные выше.</p>
            )}
            {usesPrivateData(review.profile) && (
              <Toggle
                label="Разрешаю перечисленные приватные файлы и переменные"
                checked={privateData}
                onChange={changing(setPrivateData)}
              />
            )}
            <Toggle
              label="Подтверждаю новые права и команды"
              checked={confirmed}
              disabled={!isCurrent}
              onChange={setConfirmed}
            />
            <Button
              size="small"
              kind="primary"
              type="submit"
              disabled={isCurrent ? !confirmed && UNTICKED : 'Задача изменилась. Просмотрите новую политику ещё раз'}
            >
              Применить режим
            </Button>
          </>
        )}
        <Button size="small" onClick={onClose}>
          Отмена
        </Button>
      </fieldset>
      {message && <p role="alert">{message}</p>}
    </form>
  )
}

/** The mode can be changed without them. */
async function eventsOf(chatId: string) {
  try {
    return (await yelto.chatLoad(chatId)).events
  } catch {
    return []
  }
}

/** Gives a task that is between two turns another policy, once the user has reviewed it. */
export function ModeChange({ task }: { task: TaskRecord }) {
  const { closePanel } = useBoard.getState()
  const close = () => closePanel('mode')
  const { id, chatId = '' } = task
  const load = useLoad(
    useCallback(async () => {
      const [start, said] = await Promise.all([yelto.taskDetails(id), eventsOf(chatId)])
      return { start, agreed: agreedIn(start, said) }
    }, [id, chatId]),
  )
  return (
    <Inset label="Смена режима" onClose={close}>
      <Loaded load={load} waiting="Читаю задачу…">
        {({ start, agreed }) => (
          <PolicyForm start={start} agreed={agreed} sequence={sequenceOf(task)} onClose={close} />
        )}
      </Loaded>
    </Inset>
  )
}
