import { useEffect } from 'react'
import { create } from 'zustand'
import { bridge, type PhoneHuman, type PhoneState } from '../bridge.ts'

interface Phones {
  list: PhoneState
  /** What agents ask the user to do on a phone. */
  humans: readonly PhoneHuman[]
}

const usePhones = create<Phones>()(() => ({ list: { devices: [], notes: [] }, humans: [] }))
let started = false

const setList = (list: PhoneState) => usePhones.setState({ list })

function noteHuman(request: PhoneHuman): void {
  const others = usePhones.getState().humans.filter(({ id }) => id !== request.id)
  usePhones.setState({ humans: request.done ? others : [...others, request] })
}

/** Once a page; the list is then kept up to date for as long as the page lives. */
function start(): void {
  const { phoneList, phoneHumans, onPhoneState, onPhoneHuman } = bridge()
  if (started || !phoneList) return
  started = true
  onPhoneState?.(setList)
  onPhoneHuman?.(noteHuman)
  // Without an answer the next event fills the list.
  phoneList().then(setList, () => {})
  phoneHumans?.().then(
    (humans) => usePhones.setState({ humans }),
    () => {},
  )
}

export function usePhoneList(): PhoneState {
  useEffect(start, [])
  return usePhones(({ list }) => list)
}

export function usePhoneHumans(): readonly PhoneHuman[] {
  useEffect(start, [])
  return usePhones(({ humans }) => humans)
}
