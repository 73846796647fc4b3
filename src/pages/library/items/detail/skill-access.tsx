import { Hint, Notice } from '#pages/kit/ui'
import type { ItemAttachment, SkillAgent } from '#shared/library/items'
import { AgentSwitch, SKILL_AGENTS, switchHint } from '../skills/agent-switch.tsx'
import { switchKey } from './use-attachments.ts'

interface SkillAccessProps {
  attachments: readonly ItemAttachment[]
  /** The key of the switch that is being changed. */
  pending: string
  error: string
  onSwitch(attachment: ItemAttachment, agent: SkillAgent, enabled: boolean): void
}

/** Which agent programs see an installed skill, for each place where it is attached. */
export const SkillAccess = ({ attachments, pending, error, onSwitch }: SkillAccessProps) => (
  <>
    {attachments.map((attachment) => {
      const { skillState, label, visibilityError } = attachment
      return (
        skillState && (
          <div key={switchKey(attachment, 'claude')} className="lib-access">
            <span className="ui-label">{label}</span>
            {SKILL_AGENTS.map(({ value: agent, label: agentName }) => {
              const { installed, enabled } = skillState[agent]
              const key = switchKey(attachment, agent)
              return (
                <AgentSwitch
                  key={agent}
                  agentName={agentName}
                  of={label}
                  on={enabled}
                  hint={installed ? switchHint(enabled, agentName) : `Копия для ${agentName} не установлена`}
                  disabled={!installed || pending !== ''}
                  pending={pending === key}
                  onChange={(on) => onSwitch(attachment, agent, on)}
                />
              )
            })}
            {visibilityError && <p className="lib-fail">{visibilityError}</p>}
          </div>
        )
      )
    })}
    <Hint>
      Claude применяет настройку к новым запросам. Codex гарантированно обновит системный промпт после перезапуска
      сессии.
    </Hint>
    {error && <Notice kind="fail">{error}</Notice>}
  </>
)
