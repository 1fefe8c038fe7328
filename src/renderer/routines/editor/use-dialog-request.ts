import { useCallback, useState } from 'react';

/** What a dialog was asked for. The request outlasts the closing, so that the dialog fades as it stood. */
export function useDialogRequest<Request>() {
  const [state, setState] = useState({ request: null as Request | null, open: false, opening: 0 });
  return {
    /** `opening` counts up: as the dialog's key it makes each opening start afresh. */
    ...state,
    show: useCallback(
      (request: Request) => setState(({ opening }) => ({ request, open: true, opening: opening + 1 })),
      [],
    ),
    close: useCallback(() => setState(held => ({ ...held, open: false })), []),
  };
}
