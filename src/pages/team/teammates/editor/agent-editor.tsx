import { useEffect, useState } from 'react'
import { Icon } from '#pages/kit/icons'
import { openFolder } from '#pages/kit/links'
import { pickFolder } from '#pages/kit/system'
import {
  Badge,
  Button,
  ConfirmButton,
  Field,
  Group,
  IconButton,
  NumInput,
  type Option,
  Picker,
  Row,
  Segmented,
  Spinner,
  TextArea,
  TextInput,
  Toggle,
  tip,
} from '#pages/kit/ui'
import { accessTexts, EFFORTS, useModelCatalogs } from '#pages/model/agent-options'
import { forgetTyped, useTypedEdits } from '#pages/model/chats'
import { NOT_INSTALLED, useEnginesStore } from '#pages/model/programs'
import { useSettingsStore } from '#pages/model/settings'
import { agentPlace, useAgents } from '#pages/model/teammates'
import { useShownWorkspace, useStore } from '#pages/model/workspaces'
import type { AgentAccess } from '#shared/programs/chats'
import { installSentence } from '#shared/programs/engines'
import { HARNESS_CAPS, programsWith } from '#shared/programs/harness'
import type { TeammateAgent } from '#shared/team/teammates'
import { removeQuestion } from '../texts.ts'
import { DraftBox } from './draft-box.tsx'
import { FacePicker } from './face-picker.tsx'
import { type AgentForm, fromAgent, MEMORY_BUDGET, realEdits, toSpec } from './form.ts'
import './agent-editor.css'

const ACCESS: readonly Option<AgentAccess>[] = [
  { value: 'read', label: 'Чтение' },
  { value: 'edits', label: 'Правки' },
  { value: 'full', label: 'Полный', danger: true },
]

/** Of more projects the user chooses the folder himself. */
const OFFERED_PROJECTS = 4

interface FormProps {
  form: AgentForm
  edit(change: Partial<AgentForm>): void
}

/** What the user sees until he saves: his edits over the agent as it is stored. */
function useForm(agent: TeammateAgent | undefined, saving: boolean) {
  const settings = useSettingsStore((store) => store.settings)
  const project = useShownWorkspace()?.root
  const base = fromAgent(agent, settings, project)
  const { edits: typed, setEdits: setTyped, forget } = useTypedEdits<AgentForm>(agentPlace(agent?.id, 'card'))
  const edits = realEdits(typed, base)
  // The list shows a change before it is stored, and takes it back when that fails: the edits must be there then.
  useEffect(() => {
    if (edits !== typed && !saving) setTyped(() => edits)
  })
  const form = { ...base, ...edits }
  return {
    form,
    changed: Object.keys(edits).length > 0,
    edit: (change: Partial<AgentForm>) => setTyped((before) => ({ ...before, ...change })),
    /** For what is thought up for the form as it is now: what the user writes until it comes stays. */
    propose: (change: Partial<AgentForm>) => setTyped((now) => ({ ...now, ...change, ...realEdits(now, form) })),
    forget,
  }
}

function EngineField({ form, edit }: FormProps) {
  const { engines, loading, detect } = useEnginesStore()

  useEffect(() => {
    void detect()
  }, [detect])

  const option = (value: AgentForm['engine']) => {
    const { found, version, install } = engines.find(({ id }) => id === value) ?? {}
    const label = HARNESS_CAPS[value].label
    if (found === false) {
      const title = `${label} ${NOT_INSTALLED}. ${installSentence(install ?? {})}`
      return { value, label, title, aside: <Badge tone="warn">{NOT_INSTALLED}</Badge> }
    }
    return version ? { value, label, title: `Версия ${version}`, aside: <Badge>{version}</Badge> } : { value, label }
  }

  return (
    <Field label="Движок" hintText="Чем агент думает и работает с файлами">
      <Row>
        <Segmented<AgentForm['engine']>
          label="Движок"
          value={form.engine}
          options={programsWith('model').map(option)}
          onChange={(engine) => engine !== form.engine && edit({ engine, model: '', effort: '' })}
        />
        <Button
          kind="quiet"
          icon={loading ? undefined : 'refresh'}
          disabled={loading}
          onClick={() => void detect(true)}
          {...tip('Поискать CLI заново')}
        >
          {loading && <Spinner />}
          Проверить снова
        </Button>
      </Row>
    </Field>
  )
}

function PlacesField({ form: { places }, edit }: FormProps) {
  const projects = useStore(({ workspaces }) => workspaces)
    .filter(({ root, archived }) => root && !archived && !places.includes(root))
    .slice(0, OFFERED_PROJECTS)
  const add = (folder: string) => edit({ places: [...places, folder] })
  async function choose() {
    const folder = await pickFolder()
    if (folder && !places.includes(folder)) add(folder)
  }

  return (
    <Field label="Места" hintText="Папки проектов, в которых агент работает, кроме своего дома">
      {places.map((place) => (
        <div key={place} className="agent-place">
          <Icon name="folder" />
          <span {...tip(place)}>{place}</span>
          <IconButton
            icon="close"
            size={13}
            label="Убрать"
            aria-label="Убрать папку"
            onClick={() => edit({ places: places.filter((other) => other !== place) })}
          />
        </div>
      ))}
      <Row>
        {projects.map(({ id, name, root }) => (
          <Button key={id} icon="plus" onClick={() => add(root)} {...tip(root)}>
            {name}
          </Button>
        ))}
        <Button icon="plus" onClick={choose}>
          Добавить папку…
        </Button>
      </Row>
    </Field>
  )
}

function ThinkingFields({ form, edit }: FormProps) {
  const provider = form.engine === 'codex' ? 'codex' : 'claude'
  const models = useModelCatalogs(provider)(provider, form.model)
  return (
    <>
      <Field label="Модель" hintText="«авто» — как настроено в самом CLI">
        <Picker label="Модель" value={form.model} options={models} onChange={(model) => edit({ model })} />
      </Field>
      <Field label="Усилия" hintText="Сколько думать над каждым ходом">
        <Picker
          label="Усилия"
          value={form.effort}
          options={EFFORTS as readonly Option<AgentForm['effort']>[]}
          onChange={(effort) => edit({ effort })}
        />
      </Field>
    </>
  )
}

interface AgentEditorProps {
  /** Without an agent the form makes a new one. */
  agent?: TeammateAgent
  onCancel?(): void
}

/** The card, and what a model was to make it of. */
const forgetNew = () => forgetTyped((place) => place.startsWith(agentPlace(undefined, '')))

const UNCHANGED = 'Изменений нет'
const SAVED = 'Сохранено'

export function AgentEditor({ agent, onCancel }: AgentEditorProps) {
  const [saving, setSaving] = useState(false)
  const { form, changed, edit, propose, forget } = useForm(agent, saving)
  const agentsWriteSkills = useSettingsStore(({ settings }) => settings.agentsWriteSkills)
  const [note, setNote] = useState<string>()
  const { create, update, remove } = useAgents.getState()
  const ready = form.name.trim() !== '' && !saving && (changed || !agent)

  async function save() {
    if (!ready) return
    setSaving(true)
    setNote(undefined)
    // The blanks around them are not stored: left in the form, they would be a change for ever.
    const texts = { name: form.name.trim(), brief: form.brief.trim() }
    edit(texts)
    const spec = toSpec({ ...form, ...texts })
    if (agent) {
      const stored = await update(agent.id, spec)
      setNote(stored ? SAVED : 'Не удалось сохранить')
    } else if (await create(spec)) forgetNew()
    else setNote('Не удалось создать агента')
    setSaving(false)
  }

  function cancel() {
    forgetNew()
    onCancel?.()
  }

  return (
    <div className="agent-editor">
      <Group title={agent ? undefined : 'Новый агент'}>
        {!agent && (
          <DraftBox
            onFailure={setNote}
            onDraft={({ name, brief, face }) =>
              propose({ ...(name && { name }), ...(brief && { brief }), ...(face && { face }) })
            }
          />
        )}
        <Field label="Имя" hintText="Как звать в списке и в чатах">
          <TextInput
            label="Имя"
            value={form.name}
            maxLength={40}
            placeholder="Марфа"
            onChange={(name) => edit({ name })}
          />
        </Field>
        <Field label="Морда" hintText="Форма, цвет и глаза — чтобы узнавать с первого взгляда">
          <FacePicker face={form.face} onChange={(face) => edit({ face })} />
        </Field>
        <EngineField form={form} edit={edit} />
        <Field label="Бриф" hintText="Кто он и как работает — уходит в системный промпт каждого чата">
          <TextArea
            label="Бриф"
            rows={5}
            maxLength={8000}
            value={form.brief}
            placeholder="QA-инженер команды. Перед релизом прогоняешь typecheck и тесты, ищешь регрессии, пишешь короткие отчёты."
            onChange={(brief) => edit({ brief })}
          />
        </Field>
      </Group>
      <Group>
        <Field label="Дом" hintText="Папка агента: тут его чаты, память и скиллы">
          {agent ? (
            <div className="agent-place">
              <span {...tip(agent.home)}>{agent.home}</span>
              <Button size="small" icon="folder" onClick={() => void openFolder(agent.home)}>
                Открыть
              </Button>
            </div>
          ) : (
            <span className="agent-new-home">Создаётся автоматически в ~/.yeltocode/agents/</span>
          )}
        </Field>
        <PlacesField form={form} edit={edit} />
      </Group>
      <Group>
        <ThinkingFields form={form} edit={edit} />
        <Field label="Доступ" hintText={accessTexts(form.engine, form.access).hint}>
          <Segmented
            label="Доступ к файлам"
            value={form.access}
            options={ACCESS.map((option) => ({ ...option, title: accessTexts(form.engine, option.value).hint }))}
            onChange={(access) => edit({ access })}
          />
        </Field>
        <Field label="Память в промпте" hintText="Сколько токенов заметок класть в начало каждого чата">
          <Row>
            <NumInput
              {...MEMORY_BUDGET}
              live
              label="Память в промпте"
              value={form.memoryBudgetTokens}
              onCommit={(memoryBudgetTokens) => edit({ memoryBudgetTokens })}
            />
            токенов
          </Row>
        </Field>
        <Toggle
          label="Писать другим агентам"
          hintText="Сообщения агент → агент; адресат просыпается новым чатом"
          checked={form.canMessageAgents}
          onChange={(canMessageAgents) => edit({ canMessageAgents })}
        />
        <Toggle
          label="Запускать рутины"
          hintText="Инструкции по расписанию — каждая даёт новый чат"
          checked={form.canRunRoutines}
          onChange={(canRunRoutines) => edit({ canRunRoutines })}
        />
        <Toggle
          label="Сохранять скиллы"
          hintText={
            agentsWriteSkills
              ? 'Найденную процедуру агент записывает в skills/<имя>/SKILL.md'
              : 'Выключено для всех агентов: Настройки → Агенты → «Агенты пишут скиллы»'
          }
          checked={form.writeSkills && agentsWriteSkills}
          disabled={!agentsWriteSkills}
          onChange={(writeSkills) => edit({ writeSkills })}
        />
      </Group>
      <footer className="agent-editor-actions">
        {agent && (
          <Button disabled={saving || (!changed && UNCHANGED)} onClick={forget}>
            Вернуть
          </Button>
        )}
        <Button
          kind="primary"
          icon={saving ? undefined : agent ? 'check' : 'plus'}
          disabled={saving || (!ready && (form.name.trim() ? UNCHANGED : 'Сначала назовите агента'))}
          onClick={save}
        >
          {saving && <Spinner />}
          {agent ? 'Сохранить' : 'Создать агента'}
        </Button>
        {onCancel && <Button onClick={cancel}>Отмена</Button>}
        <span role="status">{(note !== SAVED || !changed) && note}</span>
        {agent && (
          <ConfirmButton
            icon="trash"
            label="Удалить агента"
            confirmLabel={removeQuestion(agent)}
            onConfirm={() => void remove(agent.id)}
          />
        )}
      </footer>
    </div>
  )
}
