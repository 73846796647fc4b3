import { useState } from 'react'
import { useLoad, type useRunner } from '#pages/kit/ui'
import type { DiscoveryCandidate, DiscoveryJournal, DiscoveryPlan, DiscoveryStart } from '#shared/library/items'

export type Runner = ReturnType<typeof useRunner>

interface Question {
  root: string
  query: string
  /** Also ask the public list of servers, with a text of its own. */
  external: boolean
  externalQuery: string
}

interface Found {
  candidates: readonly DiscoveryCandidate[]
  source: string
}

/** What the user has typed and allowed for one plan. The id makes a start that is sent twice start once. */
const newPermission = () => ({
  id: crypto.randomUUID() as string,
  confirmed: false,
  inputs: {} as DiscoveryStart['inputs'],
})

const EMPTY: DiscoveryJournal = { plans: [], runs: [], registry: '' }
const UNDER_WAY = ['probing', 'activating']
const IN_VAIN = ['failed', 'cancelled', 'interrupted']

const readJournal = () => yelto.discoveryList()
const watchJournal = (changed: () => void) => yelto.onDiscoveryChanged(changed)

/** The way from a question to a probe. A change drops all that was shown and allowed after it. */
export function useDiscovery(root: string, initialQuery: string, { run }: Runner) {
  const { value: journal = EMPTY, error, reload } = useLoad(readJournal, { watch: watchJournal })
  const [question, setQuestion] = useState<Question>({ root, query: initialQuery, external: false, externalQuery: '' })
  const [found, setFound] = useState<Found>()
  const [chosen, setChosen] = useState<readonly string[]>([])
  const [plan, setPlan] = useState<DiscoveryPlan>()
  const [permission, setPermission] = useState(newPermission)
  const [options, setOptions] = useState({ allowLocal: false, tools: '' })
  const [selectedId, select] = useState('')

  const externalQuery = question.external ? question.externalQuery : undefined

  function showPlan(next?: DiscoveryPlan) {
    setPlan(next)
    setPermission(newPermission())
  }
  function choose(ids: readonly string[]) {
    setChosen(ids)
    showPlan()
  }
  /** Keeps what was typed for the candidates. */
  function withdraw(inputs = permission.inputs) {
    setPermission({ ...newPermission(), inputs })
  }

  return {
    journal,
    journalError: error,
    isRunning: journal.runs.some(({ state }) => UNDER_WAY.includes(state)),
    selected: journal.runs.find(({ id }) => id === selectedId),
    select,
    reload,

    question,
    ask(change: Partial<Question>) {
      setQuestion({ ...question, ...change })
      if (!('root' in change)) {
        setFound(undefined)
        setChosen([])
      }
      showPlan()
    },
    found,
    search: () =>
      run(async () => {
        const answer = await yelto.discoverySearch(question.query, externalQuery)
        setFound(answer)
        choose([])
      }),

    chosen,
    toggle: (id: string, on: boolean) => choose(on ? [...chosen, id] : chosen.filter((other) => other !== id)),
    plan,
    prepare: () =>
      run(async () => {
        showPlan(await yelto.discoveryPlan(question.root, question.query, chosen, externalQuery))
        await reload()
      }),

    permission,
    options,
    changeOptions(change: Partial<typeof options>) {
      setOptions({ ...options, ...change })
      withdraw()
    },
    type: (itemId: string, key: string, value: string) =>
      withdraw({ ...permission.inputs, [itemId]: { ...permission.inputs[itemId], [key]: value } }),
    confirm(confirmed: boolean) {
      // What came to nothing may be tried again, and that is another run.
      const isSpent = journal.runs.some(({ id, state }) => id === permission.id && IN_VAIN.includes(state))
      setPermission({ ...(isSpent ? newPermission() : permission), inputs: permission.inputs, confirmed })
    },
    start: ({ id: planId, digest }: DiscoveryPlan) =>
      run(async () => {
        const { id, confirmed, inputs } = permission
        const requiredTools = options.tools.split(',').map((name) => name.trim())
        const started = await yelto.discoveryStart({
          id,
          planId,
          digest,
          confirmed,
          allowLocal: options.allowLocal,
          inputs,
          requiredTools: requiredTools.filter(Boolean),
        })
        if (started) select(started.id)
        // The same plan with the same id is the same run, not another one.
        setPermission({ ...permission, confirmed: false, inputs: {} })
        await reload()
      }),
  }
}

export type DiscoverySteps = ReturnType<typeof useDiscovery>
