import { UpdateCard } from './update-card.tsx';
import { UpdateDialog } from './update-dialog.tsx';
import './updates.css';

/** The program's update: a dialog that opens by itself for a new version, or a card that is always there. */
export function UpdatePanel({ panel = false }: { panel?: boolean }) {
  return panel ? <UpdateCard /> : <UpdateDialog />;
}
