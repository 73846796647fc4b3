import { useState } from 'react'
import { knows } from '#pages/kit/system'
import { Button, Dialog, Hint, ListEmpty, Notice, Toggle, useRunner } from '#pages/kit/ui'
import { useStore } from '#pages/model/workspaces'
import type { MySkill, SkillReach } from '#shared/library/items'
import type { Workspace } from '#shared/window/state'
import { Choices } from '../choices.tsx'
import { placeOf } from './my-skill.ts'
import { agentLabel, EVERYWHERE, selectedReach, toggled } from './reach.ts'

interface SkillReachModalProps {
  skill: MySkill
  /** With the rule as it was stored. */
  onSaved(reach: SkillReach): void
  onClose(): void
}

const MODES = [
  { value: 'everywhere', label: 'Везде', title: 'Во всех терминалах на этом компьютере' },
  {
    value: 'selected',
    label: 'Только в выбранных',
    title: 'Только в отмеченных воркспейсах и терминалах',
  },
] as const

interface WorkspaceRowsProps {
  workspace: Workspace
  workspaceIds: readonly string[]
  paneIds: readonly string[]
  onWorkspace(id: string): void
  onPane(id: string): void
}

function WorkspaceRows({ workspace, workspaceIds, paneIds, onWorkspace, onPane }: WorkspaceRowsProps) {
  const { id, name, archived, root, panes } = workspace
  const whole = workspaceIds.includes(id)
  return (
    <li>
      <Toggle
        label={archived ? `${name} (архив)` : name}
        hintText="весь воркспейс"
        tooltip={root}
        checked={whole}
        onChange={() => onWorkspace(id)}
      />
      {panes.map((pane) => {
        const agent = agentLabel(pane)
        return (
          agent && (
            <Toggle
              key={pane.id}
              indent
              label={pane.title || 'Без названия'}
              aside={<small> {agent}</small>}
              checked={whole || paneIds.includes(pane.id)}
              disabled={whole}
              onChange={() => onPane(pane.id)}
            />
          )
        )
      })}
    </li>
  )
}

/** In which workspaces and panes a skill works. */
export function SkillReachModal({ skill, onSaved, onClose }: SkillReachModalProps) {
  const { name, origin, reach } = skill
  const workspaces = useStore((store) => store.workspaces)
  const [mode, setMode] = useState(reach.mode)
  // Ids of what has gone meanwhile stay until the rule is saved.
  const [workspaceIds, setWorkspaceIds] = useState(reach.workspaceIds)
  const [paneIds, setPaneIds] = useState(reach.paneIds)
  const { busy, message, run } = useRunner()

  const selected = mode === 'selected'
  const offered = workspaces.filter(({ id }) => origin === 'user' || id === skill.workspaceId)
  const nothing = selected && workspaceIds.length === 0 && paneIds.length === 0

  const save = () =>
    run(async () => {
      if (!knows('skillsSetReach')) return 'Обновите YeltoCode — адресность скиллов появилась в новой версии.'
      const wanted = selected ? selectedReach(workspaceIds, paneIds, workspaces) : EVERYWHERE
      const reply = await yelto.skillsSetReach({
        ...placeOf(skill),
        workspaceId: skill.workspaceId,
        reach: wanted,
        known: workspaces.map(({ id, panes }) => ({ id, paneIds: panes.map((pane) => pane.id) })),
      })
      if (!reply.ok) return reply.error || 'Не получилось сохранить правило.'
      onSaved(reply.reach)
    })

  return (
    <Dialog
      title={`Где работает «${name}»`}
      label={`Где работает скилл ${name}`}
      width={560}
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>Отмена</Button>
          <Button
            kind="primary"
            disabled={busy || (nothing && 'Отметьте хотя бы один воркспейс или терминал')}
            onClick={save}
          >
            {busy ? 'Сохраняем…' : 'Сохранить'}
          </Button>
        </>
      }
    >
      <div className="lib-stack">
        <Choices label="Где работает" value={mode} options={MODES} onChange={setMode} />
        {selected && offered.length === 0 && <ListEmpty>Пока нет ни одного воркспейса.</ListEmpty>}
        {selected && offered.length > 0 && (
          <ul className="lib-reach">
            {offered.map((workspace) => (
              <WorkspaceRows
                key={workspace.id}
                workspace={workspace}
                workspaceIds={workspaceIds}
                paneIds={paneIds}
                onWorkspace={(id) => setWorkspaceIds(toggled(workspaceIds, id))}
                onPane={(id) => setPaneIds(toggled(paneIds, id))}
              />
            ))}
          </ul>
        )}
        <Hint>
          {selected
            ? 'В остальных терминалах и в чатах других воркспейсов Claude и Codex скилл будет выключен: в чатах — со следующего сообщения, в уже открытых терминалах — после перезапуска (клик по агенту в шапке панели → «Перезапустить»). OpenCode сам читает скиллы Claude и видит их всегда — на него выбор не действует. Вне YeltoCode скилл остаётся видимым — так устроены сами CLI.'
            : 'Скилл виден всем агентам во всех терминалах — как обычно.'}
        </Hint>
        {message && <Notice kind="fail">{message}</Notice>}
      </div>
    </Dialog>
  )
}
