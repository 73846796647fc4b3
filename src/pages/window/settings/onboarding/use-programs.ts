import { useLoad } from '#pages/kit/ui'

const check = () => yelto.depsCheck()

/** Looks for the outside programs as soon as it is used, and again on request. */
export const usePrograms = () => useLoad(check, { otherwise: 'Не удалось проверить инструменты' })

export type Programs = ReturnType<typeof usePrograms>
