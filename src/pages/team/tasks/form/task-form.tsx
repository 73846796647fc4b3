import type { FormEvent } from 'react'
import { knows, pickFolder } from '#pages/kit/system'
import { Button, Field, Hint, Picker, Row, TextArea, TextInput, Toggle, UNTICKED } from '#pages/kit/ui'
import { permissionModeLabel } from '#pages/model/agent-options'
import { useMarkedPrograms } from '#pages/model/programs'
import { useProjectFolders, useStore } from '#pages/model/workspaces'
import { TASK_RIGHTS, type TaskRecord, type TeamMode, type TeamRecord, taskIsReadOnly } from '#shared/team/tasks'
import { useBoard } from '../board/board-store.ts'
import { Inset } from '../inset.tsx'
import { ENGINE_OPTIONS, MODE_OPTIONS, MODEL_HINT } from '../texts.ts'
import {
  type Draft,
  type DraftState,
  engineOf,
  renewSent,
  taskInputOf,
  usesPrivateData,
  withRoot,
  withTeamMode,
} from './draft.ts'
import { ProfileView } from './profile-view.tsx'
import { TeamRoles } from './team-roles.tsx'

const TEAM_OPTIONS: readonly { value: 'solo' | TeamMode; label: string }[] = [
  { value: 'solo', label: 'Solo' },
  { value: 'swarm', label: 'Swarm · ведущий + 3' },
  { value: 'fusion', label: 'Fusion · анализы + судья' },
  { value: 'orchestrator', label: 'Orchestrator · граф ролей' },
]

const RIGHTS_OPTIONS = TASK_RIGHTS.map((value) => ({
  value,
  label: permissionModeLabel(value),
}))
const RIGHTS_HINT =
  'Пока агент ждёт разрешения, задача стоит. Codex с «авто-правками» обычно доходит до конца сам: команды он выполняет в песочнице без сети. Claude и OpenCode спрашивают перед командами, если не выбрать «без спроса».'
const CHECKS_HINT =
  "Если тестов нет, подойдёт команда, которая найдёт ошибки в самом коде: для Python, например, python3 -m compileall -q . (в Windows начните её с python). Команду с source в Linux пишите так: bash -c 'source … && …'. Если часть кода создаётся при установке пакетов (например, prisma generate), начните проверки с этой команды."

const READ_ONLY_POLICY =
  'Агент читает копию последнего коммита и отвечает. Писать файлы и обращаться к внешним MCP он не может, команды проекта и проверки не запускаются, приватные файлы не копируются. Сливать нечего.'
const WRITING_POLICY =
  'Агент работает в своей копии последнего коммита: незакоммиченных файлов в ней нет, кроме приватных, которые вы разрешили выше. Проверяется свежая копия проекта с его изменениями: пакеты в ней установлены, а собранное и сгенерированное создайте первой командой; после сбоя агент исправляет их до 3 раз. Из переменных окружения команды получают только PATH, HOME и подобные: остальные, например JAVA_HOME или DOCKER_HOST, задайте в самой команде. Переменные с секретами — только по отдельному разрешению выше.'

const OUTDATED = 'В этой версии приложения такого действия нет. Обновите приложение.'

/** The answer has an error if the task or team is on record, but can't begin. */
async function create(draft: Draft): Promise<TaskRecord | TeamRecord> {
  const task = taskInputOf(draft)
  if (!knows('taskCreate')) throw new Error(OUTDATED)
  if (draft.teamMode === 'solo') return yelto.taskCreate(task)
  if (!knows('teamCreate')) throw new Error(OUTDATED)
  const { teamMode: mode, roles, confirmed } = draft
  return yelto.teamCreate({ task, mode, roles, confirmed })
}

interface TaskFormProps {
  state: DraftState
  onClose(): void
  onProjectSetup(): void
}

const NO_ROOT = 'Сначала выберите папку проекта'

export function TaskForm({ state: { draft, set, edit }, onClose, onProjectSetup }: TaskFormProps) {
  const engines = useMarkedPrograms(ENGINE_OPTIONS)
  const busy = useBoard((board) => board.busy)
  const question = useBoard((board) => board.question)
  const { run, fail, selectTeam } = useBoard.getState()
  const { roots } = useProjectFolders()
  const workspaces = useStore((store) => store.workspaces)
  const { teamMode, mode, profile, confirmed, root } = draft
  const engine = engineOf(draft)
  const isTeam = teamMode !== 'solo'
  const isReadOnly = taskIsReadOnly(mode)
  const folders = [...(roots.includes(root) ? [] : [root]), ...roots]
  const lacksConsent = !isReadOnly && profile !== undefined && usesPrivateData(profile) && !draft.privateData

  /** The user knows his projects by the names of their workspaces. */
  function labelOf(folder: string) {
    const names = workspaces.flatMap(({ name, root, archived }) => (root === folder && !archived ? [name] : []))
    return [...names, folder || 'Выберите папку'].join(' · ')
  }

  const chooseFolder = () => pickFolder().then((folder) => folder && edit(withRoot(folder)), fail)

  const readProfile = () =>
    run('profile', async () => {
      if (!knows('taskWorkspace')) throw new Error(OUTDATED)
      edit(withRoot(root))
      set({ profile: await yelto.taskWorkspace(root) })
    })

  function submit(event: FormEvent) {
    event.preventDefault()
    void run('create', async () => {
      const { id, error } = await create(draft)
      if (error) {
        // The user's text stays for another try, which must be another task.
        renewSent(draft.id, {})
        throw new Error(error)
      }
      renewSent(draft.id, { title: '', instruction: '', open: false })
      if (isTeam && useBoard.getState().teamId !== id) selectTeam(id)
      onClose()
    })
  }

  return (
    <Inset label="Новая задача" onClose={() => busy || onClose()}>
      <form onSubmit={submit}>
        <fieldset className="task-fields" disabled={busy !== ''}>
          <Field label="Что нужно сделать">
            <TextArea
              required
              autoFocus
              label="Что нужно сделать"
              placeholder="Опишите задачу так, как сказали бы коллеге"
              rows={4}
              value={draft.instruction}
              onChange={(instruction) => edit({ instruction })}
            />
          </Field>
          <Field label="Название">
            <TextInput
              required
              label="Название"
              maxLength={200}
              value={draft.title}
              onChange={(title) => edit({ title })}
            />
          </Field>
          <Field label="Проект">
            <Row>
              <Picker
                label="Проект"
                value={root}
                options={folders.map((value) => ({ value, label: labelOf(value) }))}
                onChange={(folder) => edit(withRoot(folder))}
              />
              <Button icon="folder" onClick={chooseFolder}>
                Другая…
              </Button>
            </Row>
          </Field>
          <div className="task-actions">
            <Button disabled={!root.trim() && NO_ROOT} onClick={readProfile}>
              {busy === 'profile' ? 'Читаю профиль…' : 'Проверить настройки копии'}
            </Button>
            {knows('projectSetupInspect') && (
              <Button disabled={!root.trim() && NO_ROOT} onClick={onProjectSetup}>
                Нет Git / работать без копии…
              </Button>
            )}
          </div>
          {profile && (
            <ProfileView
              profile={profile}
              privateData={draft.privateData}
              onPrivateData={(privateData) => edit({ privateData })}
            />
          )}
          <Row>
            <Field label="Режим">
              <Picker
                label="Режим"
                value={mode}
                options={MODE_OPTIONS}
                disabled={isTeam}
                onChange={(chosen) => edit({ mode: chosen })}
              />
            </Field>
            <Field label={isTeam ? 'Движок ведущего / интегратора' : 'Движок'}>
              <Picker
                label={isTeam ? 'Движок ведущего / интегратора' : 'Движок'}
                value={engine}
                options={engines}
                onChange={(chosen) => edit({ engine: chosen, model: '' })}
              />
            </Field>
          </Row>
          <Field label={isTeam ? 'Модель ведущего / судьи / интегратора' : 'Модель'}>
            <TextInput
              label="Модель"
              maxLength={200}
              placeholder={MODEL_HINT}
              value={draft.model}
              onChange={(model) => edit({ engine, model })}
            />
          </Field>
          <Field label="Команда">
            <Picker
              label="Команда"
              value={teamMode}
              options={TEAM_OPTIONS}
              onChange={(chosen) => edit(withTeamMode(chosen, draft))}
            />
          </Field>
          {isTeam && (
            <TeamRoles
              mode={teamMode}
              value={draft.roles}
              onChange={(roles) => edit({ roles })}
              disabled={busy !== ''}
            />
          )}
          {!isReadOnly && (
            <>
              <Field label="Права агента" hintText={RIGHTS_HINT}>
                <Picker
                  label="Права агента"
                  value={draft.rights}
                  options={RIGHTS_OPTIONS}
                  onChange={(rights) => edit({ rights })}
                />
              </Field>
              <Toggle
                label="Автослияние после проверок"
                checked={draft.autoMerge}
                onChange={(autoMerge) => edit({ autoMerge })}
              />
              <Field label="Команды проверки — по одной на строку" hintText={CHECKS_HINT}>
                <TextArea
                  required
                  label="Команды проверки — по одной на строку"
                  rows={3}
                  placeholder={'npm ci\nnpm test\nnpm run build'}
                  value={draft.commands}
                  onChange={(commands) => edit({ commands })}
                />
              </Field>
            </>
          )}
          {knows('executionOperations') && (
            <Toggle
              label="В фоне: сбой приложения не прервёт задачу"
              hintText="Выход из приложения останавливает и фоновые задачи. После сбоя откройте его в течение пяти минут: дольше они не ждут и останавливаются. Если агент выходит в сеть через прокси или расширения YeltoCode, без приложения у него не будет связи."
              checked={draft.background}
              onChange={(background) => edit({ background })}
            />
          )}
          <Hint>{isReadOnly ? READ_ONLY_POLICY : WRITING_POLICY}</Hint>
          <Toggle
            label={`Подтверждаю команды${isTeam ? ', создание копий, роли, зависимости и интеграцию ролей в общую копию после проверок' : ' и создание копий из последнего коммита'}`}
            checked={confirmed}
            onChange={(on) => set({ confirmed: on })}
          />
          <Button kind="primary" type="submit" disabled={!root ? NO_ROOT : (!confirmed || lacksConsent) && UNTICKED}>
            {busy === 'create' ? (question ? 'Ждёт вашего ответа' : 'Создаю…') : 'Создать задачу'}
          </Button>
        </fieldset>
      </form>
    </Inset>
  )
}
