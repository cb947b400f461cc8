import type { ProtocolCapability } from '../image-capabilities.ts';
import type { ConnectorPlanView, DiagnosticsView, RejectedSlot, SourcePhotos } from '../image-production.ts';
import type { ConnectionTest, ImageChannel, ImageProfileForm } from '../image-profiles.ts';
import type { ImageRights, RightsSnapshot } from '../image-rights.ts';
import { type Nothing, page } from './declare.ts';

/** The seller's image services, and the planned images that they make: each is checked, and the seller accepts them. */
export const imageConnectorCommands = {
  'sop.image_profiles': page.toHost<Nothing, ImageChannel[]>(),
  'sop.image_profile_save': page.toHost<ImageProfileForm, ImageChannel[]>(),
  'sop.image_connection_test': page.toHost<{ profile_id: string }, ConnectionTest>(),
  'sop.image_capabilities': page.toHost<Nothing, ProtocolCapability[]>(),
  'sop.image_license_registry': page.toHost<Nothing, RightsSnapshot[]>(),
  'sop.image_license_save': page.toHost<Partial<ImageRights> & { base_revision: number }, RightsSnapshot>(),
  'sop.image_plan_reference_rights_confirm': page.toHost<
    {
      plan_id: string;
      approval_digest: string;
      source_sha256: string;
      evidence_ref?: string;
      basis?: string;
    },
    ConnectorPlanView
  >(),
  /** Plans how the images of an order are made. It costs nothing. The same request again gets the same plan. */
  'sop.image_plan': page.toHost<{ id: string; request_id: string; profile_id: string }, ConnectorPlanView>(),
  /** Asks the seller in a window of the host, and then begins to make the images. */
  'sop.image_run': page.toHost<
    { plan_id: string; approval_digest: string; rejected_slots?: RejectedSlot[] },
    ConnectorPlanView
  >(),
  'sop.image_status': page.toHost<
    | { plan_id: string; diagnostics_only?: boolean }
    /** All plans of a product, without pictures; with `request_id`, the photos of its order. */
    | { id: string; request_id?: string; diagnostics_only?: boolean }
    | { diagnostics_only: true },
    ConnectorPlanView | ConnectorPlanView[] | SourcePhotos | DiagnosticsView | DiagnosticsView[]
  >(),
  'sop.image_reference_check': page.toHost(),
  /** The image that is under way is still finished. */
  'sop.image_pause': page.toHost<{ plan_id: string }, ConnectorPlanView>(),
  'sop.image_accept': page.toHost(),
  'sop.image_recovery_export': page.toHost(),
  'sop.image_recover_response': page.toHost(),
  'sop.image_auxiliary_label': page.toHost(),
  'sop.image_auxiliary_label_review': page.toHost(),
};
