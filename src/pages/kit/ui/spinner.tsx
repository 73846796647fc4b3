import './states.css'

/** In the place of an icon while its thing runs. */
export const Spinner = () => <span className="ui-spinner" aria-hidden />
