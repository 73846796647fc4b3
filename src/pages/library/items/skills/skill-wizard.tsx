import { knows } from '#pages/kit/system'
import {
  askUser,
  Button,
  Dialog,
  Field,
  Notice,
  Picker,
  Progress,
  TextArea,
  TextInput,
  Toggle,
  useRunner,
} from '#pages/kit/ui'
import type { MySkill, SkillSaved } from '#shared/library/items'
import { Choices } from '../choices.tsx'
import { useSkillForm } from './use-skill-form.ts'

/** Only proposed: it never becomes text by itself. */
const PLACEHOLDER = `## Когда применять

Опишите шаги, которые агент должен выполнить.

## Как делать

1. Первый шаг
2. Второй шаг
`

const OVERWRITE = {
  text: 'Пока вы правили скилл, он изменился: возможно, его дописал агент. Записать вашу версию поверх?',
  confirm: 'Записать',
  danger: true,
}

interface SkillWizardProps {
  /** Without a skill to edit, a new one is written. */
  edit?: MySkill
  onSaved(reply: Extract<SkillSaved, { ok: true }>): void
  onClose(): void
}

/** Writes one of the user's own skills, or changes it. */
export function SkillWizard({ edit, onSaved, onClose }: SkillWizardProps) {
  const form = useSkillForm(edit)
  const { texts, type, place, fault, scope, projects, workspaceId, source } = form
  const { busy, message, run } = useRunner()

  const save = () =>
    run(async () => {
      const send = edit ? yelto.skillsUpdate : yelto.skillsCreate
      if (!knows(edit ? 'skillsUpdate' : 'skillsCreate'))
        return 'Обновите YeltoCode — создание скиллов появилось в новой версии.'
      if ((await form.hasChangedMeanwhile()) && !(await askUser(OVERWRITE))) return
      const reply = await send(form.draft)
      if (!reply.ok) return reply.error || 'Не получилось сохранить скилл.'
      form.forget()
      onSaved(reply)
    })

  async function close() {
    const question = { text: 'Закрыть без сохранения? Введённое пропадёт.', confirm: 'Закрыть', danger: true }
    if (form.touched && !(await askUser(question))) return
    form.forget()
    onClose()
  }

  const workspaceOptions = projects.map(({ id, name, root }) => ({ value: id, label: `${name} — ${root}` }))
  if (edit?.workspaceId && !projects.some(({ id }) => id === workspaceId)) {
    workspaceOptions.push({ value: edit.workspaceId, label: edit.workspaceName ?? 'проект' })
  }

  return (
    <Dialog
      title={edit ? 'Редактировать скилл' : 'Новый скилл'}
      label={edit ? 'Редактирование скилла' : 'Создание скилла'}
      width={660}
      busy={busy}
      onClose={close}
      footer={
        <>
          <Button disabled={busy} onClick={close}>
            Отмена
          </Button>
          <Button
            kind="primary"
            disabled={busy || (!form.ready && 'Заполните имя, место и описание скилла')}
            onClick={save}
          >
            {busy ? 'Сохраняем…' : edit ? 'Сохранить' : 'Создать скилл'}
          </Button>
        </>
      }
    >
      {/* What was typed after the click would not be saved, and go with the dialog. */}
      <fieldset className="lib-stack" disabled={busy}>
        {source.error && (
          <Notice kind="fail" action={{ label: 'Повторить', run: source.reload }}>
            {source.error}
          </Notice>
        )}
        {edit && source.loading && <Progress>Читаем скилл…</Progress>}
        <Field
          label="Имя скилла *"
          hintText={
            fault ? (
              <span className="lib-fail">{fault}</span>
            ) : edit ? (
              'Имя скилла = имя папки, переименовать его отсюда нельзя.'
            ) : (
              'Так будет называться папка скилла: строчные латинские буквы, цифры и дефис.'
            )
          }
        >
          <TextInput
            label="Имя скилла"
            className="lib-code"
            placeholder="например, code-review"
            autoComplete="off"
            autoFocus={!edit}
            disabled={edit !== undefined}
            value={texts.slug}
            onChange={(name) => type({ slug: name.trim().toLowerCase() })}
          />
        </Field>
        <Field
          label="Когда применять *"
          hintText="По этому описанию Claude решает, когда применять скилл, — опишите триггеры: слова, задачи и ситуации, в которых он нужен."
        >
          <TextArea
            label="Когда применять"
            rows={3}
            spellCheck
            placeholder="Например: разбор пул-реквестов — вызывать, когда просят «проверь код», «сделай ревью», «посмотри диф»"
            value={texts.description}
            onChange={(description) => type({ description })}
          />
        </Field>
        <Field
          label="Инструкции"
          hintText="Markdown. Это и есть тело SKILL.md — то, что агент прочитает целиком, когда возьмётся за задачу."
        >
          <TextArea
            label="Инструкции"
            className="lib-code"
            // What is written before the file is read would lie over all of its text.
            readOnly={edit !== undefined && source.value === undefined}
            rows={12}
            placeholder={PLACEHOLDER}
            value={texts.instructions}
            onChange={(instructions) => type({ instructions })}
          />
        </Field>
        <Field label="Где будет доступен">
          <Choices
            label="Где будет доступен"
            value={scope}
            options={[
              {
                value: 'user',
                label: 'Везде',
                title: 'Во всех проектах на этом компьютере',
                disabled: edit?.origin === 'workspace',
              },
              {
                value: 'workspace',
                label: 'В одном проекте',
                title: projects.length > 0 ? 'Только в выбранном проекте' : 'Нужен воркспейс с папкой проекта',
                disabled: projects.length === 0 || edit?.origin === 'user',
              },
            ]}
            // With the project that he sees: once he has been to another one, that would be offered first.
            onChange={(scope) => place({ scope, workspaceId })}
          />
          {scope === 'workspace' && (
            <Picker
              label="Проект"
              value={workspaceId ?? ''}
              options={workspaceOptions}
              disabled={edit !== undefined}
              onChange={(workspaceId) => place({ workspaceId })}
            />
          )}
        </Field>
        <Toggle
          label="Также для Codex"
          hintText={
            scope === 'user'
              ? 'копия ляжет в ~/.agents/skills — Codex читает скиллы оттуда'
              : 'копия ляжет в .agents/skills выбранного проекта'
          }
          checked={form.alsoCodex}
          onChange={(alsoCodex) => place({ alsoCodex })}
        />
        {message && <Notice kind="fail">{message}</Notice>}
      </fieldset>
    </Dialog>
  )
}
