"""What people say of themselves: status, message and phone number, which colleagues see, and the settings of their own
clients."""


def join(organisation):
    settings = {}  # by user id, key to text

    def set_status(person, body):
        if "presence" in body:
            person.chosen_presence = body["presence"]
            organisation.kel.set_presence(person.user_id, person.chosen_presence)
        if "statusMsg" in body:
            organisation.change_person(person.user_id, status_message=body["statusMsg"])
        return {}

    def update_profile(person, body):
        organisation.change_person(person.user_id, mobile=body["mobile"])
        return {}

    def get_settings(person, _):
        return {"configs": settings.get(person.user_id, {})}

    def change_setting(person, body):
        settings.setdefault(person.user_id, {})[body["key"]] = body["value"]
        return {}

    organisation.rest.serve("/api/status/setpresence", set_status)
    organisation.rest.serve("/api/org/updateprofile", update_profile)
    organisation.rest.serve("/api/config/get", get_settings)
    organisation.rest.serve("/api/config/set", change_setting)
    organisation.set_status = set_status
