import { useState } from 'react'
import { Hint, tellUser } from '#pages/kit/ui'
import { NOT_INSTALLED, useMissingPrograms } from '#pages/model/programs'
import {
  HandoffDialog,
  type HandoffTarget,
  outcomeNote,
  providerLabel,
  switchPane,
  targetFor,
  useSessionStore,
} from '#pages/programs/conversations'
import { restartPane } from '#pages/programs/terminal'
import { agentForProvider, PROVIDER_IDS, type ProviderId } from '#shared/programs/sessions'
import type { AgentSetting } from './agent-actions.ts'
import { Chip, Section } from './chips.tsx'

const hasOwnKind = (provider: ProviderId) => agentForProvider(provider) !== 'custom'
const TARGETS = PROVIDER_IDS.filter((provider) => provider !== 'generic')

const CHOICES: readonly (ProviderId | 'shell')[] = [
  ...TARGETS.filter(hasOwnKind),
  'shell',
  ...TARGETS.filter((provider) => !hasOwnKind(provider)),
]

const labelOf = (choice: ProviderId | 'shell'): string => (choice === 'shell' ? 'Терминал' : providerLabel(choice))

interface AgentSwitchProps {
  setting: AgentSetting
  initialTarget?: ProviderId
  onChoose(): void
  /** False when its program did not start anew. */
  onSwitched(restarted: boolean): void
}

/** Turns the pane into that of another program, with its conversation or without. */
export function AgentSwitch({ setting, initialTarget, onChoose, onSwitched }: AgentSwitchProps) {
  const { workspaceId, pane, program } = setting
  const [chosen, setChosen] = useState<ProviderId | 'shell' | undefined>(initialTarget)
  const [running, setRunning] = useState(false)
  const isMissing = useMissingPrograms()
  const links = useSessionStore((store) => store.links[pane.conversationId ?? '']?.links) ?? []
  const target: HandoffTarget | undefined = chosen && (chosen === 'shell' ? { agent: 'shell' } : targetFor(chosen))

  function choose(choice: (typeof CHOICES)[number]) {
    if (choice === program.id || running) return
    setChosen(choice)
    onChoose()
  }

  return (
    <>
      <Section title="Агент">
        {CHOICES.map((choice) => (
          <Chip
            key={choice}
            label={isMissing(choice) ? `${labelOf(choice)} · ${NOT_INSTALLED}` : labelOf(choice)}
            hint={
              choice === program.id
                ? `Панель уже работает в ${labelOf(choice)}`
                : `Перенести беседу в ${labelOf(choice)} и перезапустить панель`
            }
            pressed={choice === program.id}
            onClick={() => choose(choice)}
          />
        ))}
      </Section>
      {target && (
        <HandoffDialog
          inline
          conversationId={pane.conversationId}
          target={target}
          paneId={pane.id}
          onRunning={setRunning}
          onCancel={() => setChosen(undefined)}
          onDone={async (result, plan) => {
            switchPane(workspaceId, pane.id, target, result)
            const restarted = await restartPane(pane.id)
            setChosen(undefined)
            setRunning(false)
            onSwitched(restarted)
            const note = outcomeNote(result, plan)
            if (note) void tellUser(note)
          }}
        />
      )}
      {!target && links.length > 1 && (
        <Hint>Беседа уже живёт в: {links.map(({ provider }) => providerLabel(provider)).join(', ')}.</Hint>
      )}
    </>
  )
}
