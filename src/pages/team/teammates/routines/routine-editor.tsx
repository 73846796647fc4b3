import { useRef, useState } from 'react'
import {
  Button,
  Chip,
  Field,
  Hint,
  Notice,
  NumInput,
  type Option,
  Row,
  Segmented,
  Spinner,
  TextArea,
  TextInput,
} from '#pages/kit/ui'
import { accessTexts } from '#pages/model/agent-options'
import { useTypedEdits } from '#pages/model/chats'
import { agentPlace } from '#pages/model/teammates'
import { messageOf } from '#shared/base'
import { parseCron, type Routine, type RoutineSchedule, type ScheduleKind } from '#shared/team/teammates'
import type { RoutineAgent } from './routine-row.tsx'
import { DAYS, DEFAULT_EVERY, DEFAULT_TIME, describeSchedule, MIN_EVERY, scheduleOf } from './schedule.ts'
import { useRoutines } from './store.ts'

const KINDS: readonly Option<ScheduleKind>[] = [
  { value: 'daily', label: 'Каждый день' },
  { value: 'weekly', label: 'По дням' },
  { value: 'interval', label: 'Каждые N минут' },
  { value: 'cron', label: 'cron' },
]

/** A week. */
const MAX_EVERY = 10_080

interface ScheduleProps {
  schedule: RoutineSchedule
  edit(change: Partial<RoutineSchedule>): void
}

function TimeOfDay({ schedule: { time = DEFAULT_TIME }, edit }: ScheduleProps) {
  const field = useRef<HTMLInputElement>(null)
  return (
    <Row>
      Время
      <TextInput
        ref={field}
        type="time"
        // The field takes its language when it is made, before it is in the page: else it may ask for AM and PM.
        lang="ru"
        label="Время"
        className="routine-time"
        required
        value={time}
        onChange={(typed) => {
          // While a part of it is missing, the text is empty too: the rest must not go along.
          if (!field.current?.validity.badInput) edit({ time: typed || DEFAULT_TIME })
        }}
      />
    </Row>
  )
}

function WeekDays({ schedule: { days = [] }, edit }: ScheduleProps) {
  const toggle = (day: number) =>
    edit({ days: days.includes(day) ? days.filter((other) => other !== day) : [...days, day] })
  return (
    <fieldset className="routine-days" aria-label="Дни недели">
      {DAYS.map(({ day, label }) => (
        <Chip key={day} checked={days.includes(day)} onChange={() => toggle(day)}>
          {label}
        </Chip>
      ))}
    </fieldset>
  )
}

function KindFields({ schedule, edit }: ScheduleProps) {
  const { kind, everyMin = DEFAULT_EVERY, cron = '' } = schedule
  if (kind === 'interval') {
    return (
      <Row>
        Каждые
        <NumInput
          live
          label="Минут между запусками"
          min={MIN_EVERY}
          max={MAX_EVERY}
          step={5}
          value={everyMin}
          onCommit={(minutes) => edit({ everyMin: minutes })}
        />
        минут (не чаще 5)
      </Row>
    )
  }
  if (kind === 'cron') {
    return (
      <>
        <TextInput
          label="Выражение"
          className="routine-cron"
          maxLength={100}
          value={cron}
          placeholder="*/15 * * * *"
          aria-invalid={!parseCron(cron).ok}
          onChange={(text) => edit({ cron: text })}
        />
        <Hint>5 полей: мин час день месяц день-недели</Hint>
      </>
    )
  }
  return (
    <>
      <TimeOfDay schedule={schedule} edit={edit} />
      {kind === 'weekly' && <WeekDays schedule={schedule} edit={edit} />}
    </>
  )
}

interface RoutineEditorProps {
  agent: RoutineAgent
  /** Without a routine the form makes a new one. */
  routine: Routine | undefined
  onDone(): void
}

export function RoutineEditor({ agent, routine, onDone }: RoutineEditorProps) {
  const place = agentPlace(agent.id, `routine:${routine?.id ?? ''}`)
  const { edits, setEdits, forget } = useTypedEdits<Pick<Routine, 'name' | 'instruction' | 'schedule'>>(place)
  const { name = '', instruction = '', schedule = scheduleOf('daily') } = { ...routine, ...edits }
  const edit = (change: typeof edits) => setEdits((before) => ({ ...before, ...change }))
  const setSchedule = (next: RoutineSchedule) => edit({ schedule: next })
  const [saving, setSaving] = useState(false)
  const [error, setError] = useState('')
  const { kind, cron = '', days } = schedule
  const scheduled = (kind !== 'cron' || parseCron(cron).ok) && (kind !== 'weekly' || !!days?.length)
  const { unattended } = accessTexts(agent.engine, agent.access)
  const ready = name.trim() !== '' && instruction.trim() !== '' && scheduled && !saving

  function close() {
    forget()
    onDone()
  }

  async function save() {
    if (!ready) return
    setSaving(true)
    setError('')
    const { routines, save: store } = useRoutines.getState()
    // It may have been paused while the form was open.
    const { enabled = true } = routines.find(({ id }) => id === routine?.id) ?? {}
    try {
      const saved = await store({
        id: routine?.id,
        agentId: agent.id,
        name: name.trim(),
        instruction: instruction.trim(),
        schedule: kind === 'interval' ? scheduleOf(kind, schedule) : schedule,
        enabled,
      })
      if (saved) return close()
      setError('Не удалось сохранить рутину. Обновите приложение и попробуйте снова.')
    } catch (failure) {
      setError(messageOf(failure))
    }
    setSaving(false)
  }

  return (
    <section className="routine-editor" aria-label={routine ? 'Рутина' : 'Новая рутина'}>
      <header>
        <h2>{routine ? 'Рутина' : 'Новая рутина'}</h2>
        <Button onClick={close}>Отмена</Button>
        <Button
          kind="primary"
          icon={saving ? undefined : 'check'}
          disabled={saving || (!ready && 'Заполните название, задание и расписание')}
          onClick={save}
        >
          {saving && <Spinner />}
          Сохранить
        </Button>
      </header>
      <Field label="Название">
        <TextInput
          label="Название"
          maxLength={120}
          value={name}
          placeholder="Утренний прогон тестов"
          onChange={(typed) => edit({ name: typed })}
          onEnter={() => void save()}
          autoFocus
        />
      </Field>
      <Field label="Инструкция" hintText="Первая реплика нового чата — что сделать и как отчитаться">
        <TextArea
          label="Инструкция"
          rows={4}
          maxLength={20_000}
          value={instruction}
          placeholder="Прогони typecheck и все тесты, отчитайся коротко."
          onChange={(typed) => edit({ instruction: typed })}
        />
      </Field>
      <Field label="Расписание" hintText={`${describeSchedule(schedule)} · местное время, пока приложение открыто`}>
        <Segmented
          label="Тип расписания"
          value={kind}
          options={KINDS}
          onChange={(next) => setSchedule(scheduleOf(next, schedule))}
        />
        <KindFields schedule={schedule} edit={(change) => setSchedule({ ...schedule, ...change })} />
      </Field>
      {unattended && <Notice kind="warn">{unattended}</Notice>}
      {error && <Notice kind="fail">{error}</Notice>}
    </section>
  )
}
