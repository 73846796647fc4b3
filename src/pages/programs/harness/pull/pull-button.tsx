import type { ComponentProps } from 'react'
import { tip } from '#pages/kit/ui'
import { HARNESS_CAPS } from '#shared/programs/harness'
import { usePull } from './gesture.ts'
import { PullMeter } from './meter.tsx'
import type { PullAgent } from './queue.ts'

export interface AgentPullButtonProps extends Omit<ComponentProps<'button'>, 'title' | 'ref'> {
  agent: PullAgent
  workspaceId: string
  /** The tooltip. */
  title?: string
  /** Starts the agents: one for a click, up to twelve for a pull. */
  onLaunch(count: number): void
}

/** Starts an agent; pulled down, as many as the pull is long. A right click meanwhile keeps them for the next launch. */
export function AgentPullButton({
  agent,
  workspaceId,
  title = `Запустить ${HARNESS_CAPS[agent].short}`,
  onLaunch,
  className = '',
  ...rest
}: AgentPullButtonProps) {
  const { button, handlers, view, pressed } = usePull({ agent, workspaceId, onLaunch })
  const { onPointerDown: hideTip, onPointerEnter, ...hint } = tip(title)
  return (
    <>
      <button
        type="button"
        {...rest}
        {...hint}
        {...handlers}
        ref={button}
        className={`pull-button ${className}`}
        data-pulling={view ? true : undefined}
        onPointerEnter={pressed ? undefined : onPointerEnter}
        onPointerDown={(event) => {
          hideTip()
          handlers.onPointerDown(event)
        }}
      />
      {view && <PullMeter agent={agent} {...view} />}
    </>
  )
}
