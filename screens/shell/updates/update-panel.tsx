import { UpdateCard } from './update-card.tsx';
import { UpdateDialog } from './update-dialog.tsx';
import './updates.css';

/** The update of the program: as a card of the version page, or as a dialog that opens by itself. */
export function UpdatePanel({ panel = false }: { panel?: boolean }) {
  return panel ? <UpdateCard /> : <UpdateDialog />;
}
