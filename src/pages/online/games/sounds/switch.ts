import { readStored, writeStored } from '#pages/kit/system'

const KEY = 'yelto_games_sound'

export const soundOn = (): boolean => readStored(KEY) !== 'off'

export const setSoundOn = (on: boolean): boolean => writeStored(KEY, on ? 'on' : 'off')
