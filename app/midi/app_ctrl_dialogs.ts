// Dialogs that pick a MIDI control.

import { ctrlTargetString } from '../../vocabulary';
import { installMixin, type PelmatraApp } from '../shell/app';
import { addDialogButtons, makeCtrlRow } from '../ui';

export class AppCtrlDialogs {
  /** Any control as the target of a modulator or a lane; the track needs no knob for it. Null when cancelled. */
  _openCustomCtrlTargetDialog(this: PelmatraApp, onResult: (target: string | null) => void): void {
    const answer = this._openDialog<string | null>({
      title: 'MIDI out target',
      cancel: null,
      buttons: [],
      body: (box, close) => {
        const control = makeCtrlRow(box, 'Out', { kind: 'cc', address: 0 });
        const ok = () => {
          const picked = control.get();
          if (picked) close(ctrlTargetString(picked.kind, picked.address));
        };
        addDialogButtons(box, [
          { label: 'Cancel', press: () => close(null) },
          { label: 'OK', class: 'knob-dialog-ok', press: ok },
        ]);
      },
    });
    void answer.then(onResult);
  }
}

installMixin(AppCtrlDialogs);
