import { Button, Field, Group, Hint, Picker, Row, TextArea, TextInput, Toggle, tip } from '#pages/kit/ui'
import { useMarkedPrograms } from '#pages/model/programs'
import type { TeamMode, TeamRole } from '#shared/team/tasks'
import { ENGINE_OPTIONS, MODEL_HINT } from '../texts.ts'
import { newRole } from './draft.ts'

const MOST_ROLES = 12

interface ModeRow {
  text: string
  /** The number below which no role can be taken away. */
  fewest: number
  scopeHint: string
}

const SCOPE_HINT = 'Конкретный результат, файлы и границы изменений'

const MODES: Readonly<Record<TeamMode, ModeRow>> = {
  swarm: {
    text: 'Ведущий → три независимых работника → интеграция. Разделите файлы и ответственность между работниками.',
    fewest: 3,
    scopeHint: SCOPE_HINT,
  },
  fusion: {
    text: 'Независимые анализы → судья → интегратор. Аналитики не видят ответы друг друга и не изменяют файлы.',
    fewest: 2,
    scopeHint: 'Какой подход или риск должен независимо проверить этот аналитик?',
  },
  orchestrator: {
    text: 'Задайте роли и зависимости. Независимые шаги идут параллельно, максимум три одновременно; в конце — интеграция.',
    fewest: 1,
    scopeHint: SCOPE_HINT,
  },
}

interface TeamRolesProps {
  mode: TeamMode
  value: readonly TeamRole[]
  onChange(roles: TeamRole[]): void
  disabled: boolean
}

export function TeamRoles({ mode, value: roles, onChange, disabled }: TeamRolesProps) {
  const { text, fewest, scopeHint } = MODES[mode]
  const engines = useMarkedPrograms(ENGINE_OPTIONS)
  const isGraph = mode === 'orchestrator'

  const change = (id: string, part: Partial<TeamRole>) =>
    onChange(roles.map((role) => (role.id === id ? { ...role, ...part } : role)))
  const remove = (gone: string) =>
    onChange(
      roles
        .filter(({ id }) => id !== gone)
        .map((role) => ({ ...role, dependsOn: role.dependsOn.filter((id) => id !== gone) })),
    )
  const add = () => onChange([...roles, newRole(`role_${crypto.randomUUID().slice(0, 8)}`, roles.length + 1)])

  return (
    <fieldset className="task-fields task-roles" disabled={disabled}>
      <Group title="Согласованные роли">
        <Hint>{text}</Hint>
        {roles.map((role) => (
          <div key={role.id} className="task-role">
            <Row>
              <Field label="Название роли">
                <TextInput
                  required
                  label="Название роли"
                  maxLength={120}
                  value={role.title}
                  onChange={(title) => change(role.id, { title })}
                />
              </Field>
              <Field label="Движок">
                <Picker
                  label="Движок"
                  value={role.engine}
                  options={engines}
                  onChange={(engine) => change(role.id, { engine, model: '' })}
                />
              </Field>
            </Row>
            <Field label="Модель роли">
              <TextInput
                label="Модель роли"
                maxLength={200}
                placeholder={MODEL_HINT}
                value={role.model ?? ''}
                onChange={(model) => change(role.id, { model })}
              />
            </Field>
            <Field label="Область ответственности">
              <TextArea
                required
                label="Область ответственности"
                rows={2}
                maxLength={10_000}
                placeholder={scopeHint}
                value={role.instruction}
                onChange={(instruction) => change(role.id, { instruction })}
              />
            </Field>
            {isGraph && (
              <Toggle
                label="Только анализ, без записи"
                checked={role.readOnly}
                onChange={(readOnly) => change(role.id, { readOnly })}
              />
            )}
            {isGraph && roles.length > 1 && (
              <div className="task-actions">
                После:
                {roles
                  .filter(({ id }) => id !== role.id)
                  .map(({ id, title }) => (
                    <Toggle
                      key={id}
                      label={title}
                      checked={role.dependsOn.includes(id)}
                      onChange={(on) =>
                        change(role.id, {
                          dependsOn: on ? [...role.dependsOn, id] : role.dependsOn.filter((each) => each !== id),
                        })
                      }
                    />
                  ))}
              </div>
            )}
            {roles.length > fewest && (
              <Button size="small" onClick={() => remove(role.id)}>
                Убрать роль
              </Button>
            )}
          </div>
        ))}
        {isGraph && roles.length < MOST_ROLES && (
          <Button icon="plus" onClick={add} {...tip('Добавить роль')}>
            Роль
          </Button>
        )}
      </Group>
    </fieldset>
  )
}
