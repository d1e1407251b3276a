/** One mark for each thing that the status screens of git servers tell, so that it means the same everywhere. */
export {
  CircleAlert as DifferenceIcon,
  CircleArrowUp as AheadIcon,
  CircleCheck as AgreementIcon,
  CircleDashed as NeutralIcon,
  CircleOff as AbsentIcon,
  RadioTower as NostrIcon,
  Server as ServerIcon,
} from "lucide-react";
