import { Icon } from '#pages/kit/icons'
import { Badge, Button, tip } from '#pages/kit/ui'
import { useStore } from '#pages/model/workspaces'
import type { MySkill, SkillAgent } from '#shared/library/items'
import { AgentSwitch, SKILL_AGENTS, switchHint } from './agent-switch.tsx'
import { nameOf } from './my-skill.ts'
import { presentReach, reachSummary } from './reach.ts'

interface SkillCardProps {
  skill: MySkill
  /** The agent program whose switch is being changed. */
  pending?: SkillAgent
  /** No switch can be used. */
  locked: boolean
  onSwitch(agent: SkillAgent, on: boolean): void
  onReach(): void
  onEdit(): void
  onSync(): void
  onDelete(): void
  onOpenFolder(): void
}

export function SkillCard({ skill, pending, locked, ...actions }: SkillCardProps) {
  const { description, origin, workspaceName, dir, codexInstalled, codexDrifted, reach, visibilityError } = skill
  const workspaces = useStore((store) => store.workspaces)
  const name = nameOf(skill)
  const on = { claude: skill.claudeEnabled, codex: codexInstalled && skill.codexEnabled }
  const selected = reach.mode === 'selected'
  const copies = origin === 'user' ? '~/.agents/skills' : '.agents/skills проекта'

  return (
    <article className="ui-card lib-skill" data-off={(!on.claude && !on.codex) || undefined} aria-label={name}>
      <header className="lib-card-head">
        <Icon name="plugin" />
        <b className="ui-label">{name}</b>
        <span className="lib-place" {...tip(dir)}>
          <Icon name={origin === 'user' ? 'browser' : 'folder'} size={13} />
          <span className="ui-label">{origin === 'user' ? 'Везде' : workspaceName || 'проект'}</span>
        </span>
      </header>
      {description ? (
        <p className="lib-card-text ui-clamp">{description}</p>
      ) : (
        <p className="lib-card-text ui-clamp lib-missing">Без описания — агент его не выберет</p>
      )}
      <fieldset className="lib-switches" aria-label={`Доступ к ${name}`}>
        {SKILL_AGENTS.map(({ value: agent, label: agentName }) => (
          <AgentSwitch
            key={agent}
            agentName={agentName}
            of={name}
            on={on[agent]}
            hint={
              agent === 'codex' && !codexInstalled
                ? 'Включить и создать копию для Codex'
                : switchHint(on[agent], agentName)
            }
            disabled={locked}
            pending={pending === agent}
            onChange={(enabled) => actions.onSwitch(agent, enabled)}
          />
        ))}
        {codexInstalled && (
          <span {...tip(codexDrifted ? `Копия в ${copies} отличается от оригинала` : `Копия лежит в ${copies}`)}>
            <Badge tone={codexDrifted ? 'warn' : undefined}>{codexDrifted ? '⟳ Codex' : '✓ Codex'}</Badge>
          </span>
        )}
      </fieldset>
      <div className="lib-where">
        <small>Где работает</small>
        <Button
          size="small"
          icon={selected ? 'pin' : 'browser'}
          aria-pressed={selected}
          onClick={actions.onReach}
          {...tip('Выбрать воркспейсы и терминалы, в которых доступен этот скилл')}
        >
          {reachSummary(presentReach(reach, workspaces))}
        </Button>
      </div>
      {visibilityError && <p className="lib-fail">{visibilityError}</p>}
      <footer className="lib-skill-actions">
        <Button size="small" kind="quiet" onClick={actions.onEdit}>
          Изменить
        </Button>
        <Button size="small" kind="quiet" onClick={actions.onOpenFolder}>
          Открыть папку
        </Button>
        {codexDrifted && (
          <Button size="small" kind="quiet" className="lib-warn" onClick={actions.onSync}>
            Синхронизировать с Codex
          </Button>
        )}
        <Button size="small" kind="quiet" className="lib-delete" onClick={actions.onDelete}>
          Удалить
        </Button>
      </footer>
    </article>
  )
}
