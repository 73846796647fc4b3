import { create } from 'zustand'
import { knows } from '#pages/kit/system'
import type { PhoneDevice, PhoneHumanRequest, PhoneState } from '#shared/phone'

interface Phones extends PhoneState {
  /** What agents ask of the human now. */
  humans: readonly PhoneHumanRequest[]
}

const usePhones = create<Phones>(() => ({ devices: [], notes: [], download: null, humans: [] }))

function noteRequest(request: PhoneHumanRequest) {
  usePhones.setState(({ humans }) => {
    if (request.done) return { humans: humans.filter(({ id }) => id !== request.id) }
    const known = humans.some(({ id }) => id === request.id)
    return { humans: known ? humans.map((each) => (each.id === request.id ? request : each)) : [...humans, request] }
  })
}

let started = false

/** Once in a window, with its first phone pane: the main process loads nothing of the phones before it is asked. */
export function followPhones(): void {
  if (started || !knows('phoneList')) return
  started = true
  yelto.onPhoneState((state) => usePhones.setState(state))
  yelto.onPhoneHuman(noteRequest)
  const failed = (error: unknown) => console.error('[phone] список телефонов не получен:', error)
  void yelto.phoneList().then((state) => usePhones.setState(state), failed)
  void yelto.phoneHumans().then((humans) => humans.forEach(noteRequest), failed)
}

export const usePhoneList = (): Phones => usePhones()

/**
 * The phone that a pane shows: the chosen one while it is there, else the one on which an agent works, else the one that
 * needs the least.
 */
export const pickDevice = (devices: readonly PhoneDevice[], saved: string | null): PhoneDevice | undefined =>
  devices.find(({ id }) => id === saved) ??
  devices.find(({ agent }) => agent && !saved) ??
  devices.find(({ state }) => state === 'ready') ??
  devices.find(({ state }) => state !== 'human') ??
  devices[0]
